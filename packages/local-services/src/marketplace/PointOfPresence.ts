/*
 * Accepts a proxy tunnel if its bearer token belongs to a store session, then hands the raw socket
 * to an HTTP or HTTPS server in this process. The requested port alone decides which. Neither
 * server listens on a port; both see only the sockets given to them here.
 */
import { createServer, type IncomingMessage, type RequestListener, type Server } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { Duplex } from "node:stream";
import { sessionOfProxyToken } from "../stores/storeAccess.ts";
import type { World } from "../World.ts";
import { makeSiteCertificate } from "./siteCertificate.ts";

/** Opens tunnels for running stores. None leads to the internet: each ends in our own site, whatever its host. */
export class PointOfPresence {
  readonly #plainSite: Server;
  #secureSite: Promise<Server> | undefined;

  constructor(
    private readonly world: World,
    private readonly answerAsSite: RequestListener,
  ) {
    this.#plainSite = createServer(answerAsSite);
  }

  async openTunnel({ url, headers }: IncomingMessage, socket: Duplex, earlyBytes: Buffer): Promise<void> {
    // A client may drop its tunnel at any time.
    socket.on("error", () => {});
    const token = /^Bearer (.+)$/.exec(headers["proxy-authorization"] ?? "")?.[1];
    if (!token || !sessionOfProxyToken(this.world, token)) {
      socket.resume().end("HTTP/1.1 407 Proxy Authentication Required\r\nProxy-Authenticate: Bearer\r\n\r\n");
      return;
    }
    // Puts back what arrived along with the request's head, or the site would miss the start of
    // the client's first message.
    socket.unshift(earlyBytes);
    const site = url?.endsWith(":443") ? await this.#whenSecureSiteReady() : this.#plainSite;
    // The site gets the socket only once the confirmation is written, so its own bytes can't come
    // first.
    socket.write("HTTP/1.1 200 Connection Established\r\n\r\n", (error) => error || site.emit("connection", socket));
  }

  #whenSecureSiteReady(): Promise<Server> {
    // Keeps the promise, not the server, so tunnels opened at the same time share one certificate.
    this.#secureSite ??= makeSiteCertificate(this.world.dir).then((own) => createSecureServer(own, this.answerAsSite));
    return this.#secureSite;
  }
}
