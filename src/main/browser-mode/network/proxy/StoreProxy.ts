import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { type AddressInfo, createServer as createListener, type Socket } from "node:net";
import { parseUrl } from "#shared/parseUrl.ts";
import { isOwnConnection } from "./isOwnConnection.ts";
import { Passage, type StoreRoad } from "./Passage.ts";
import { MAX_HEADER_BYTES, PlainRequest } from "./PlainRequest.ts";
import { RUNTIME_CLOSED } from "./ProxyError.ts";
import { refuseTunnel, Tunnel } from "./Tunnel.ts";
import type { RouteTarget } from "./upstream/Upstreams.ts";

/** Windows answers EACCES for the ranges that it keeps for itself, a hundred ports at a time. */
const PORT_IS_TAKEN = ["EADDRINUSE", "EACCES"];
const MAX_PORTS_TRIED = 500;

/** The HTTP proxy that one store's browser sends everything to. */
export class StoreProxy {
  /** Once it listens. */
  port: number | undefined;
  readonly ready: Promise<number>;
  readonly #listener = createListener({ pauseOnConnect: true, allowHalfOpen: true, noDelay: true }, (socket) =>
    this.#accept(socket),
  );
  // A large upload takes as long as it takes.
  readonly #server = createServer({ maxHeaderSize: MAX_HEADER_BYTES, requestTimeout: 0, requireHostHeader: false });
  readonly #connections = new Set<Socket>();
  readonly #underWay = new Set<Tunnel | PlainRequest>();
  #unloggedTunnels = 0;
  #isStopped = false;

  constructor(
    readonly road: StoreRoad,
    nextPort: () => number,
  ) {
    this.#server
      .on("request", (incoming, response) => this.#forward(incoming, response))
      .on("connect", ({ url = "", socket }, _socket, earlyBytes) => this.#openTunnel(url, socket, earlyBytes));
    this.ready = this.#listen(nextPort);
  }

  /** At once: no transfer is waited for. */
  stop(closeSource: string): void {
    this.#isStopped = true;
    for (const one of this.#underWay) one.close();
    for (const socket of this.#connections) socket.destroy();
    if (this.port) this.#listener.close(() => this.#log(`stopped (port ${this.port})`, { closeSource }));
  }

  async #listen(nextPort: () => number): Promise<number> {
    for (let tried = 1; !this.#listener.listening; tried++) {
      await once(this.#listener.listen(nextPort(), "127.0.0.1"), "listening").catch((error) => {
        if (!PORT_IS_TAKEN.includes(error.code) || tried === MAX_PORTS_TRIED) throw error;
      });
    }
    if (this.#isStopped) {
      this.#listener.close();
      throw RUNTIME_CLOSED;
    }
    // With no file left to open, one connection is lost; the process mustn't be.
    this.#listener.on("error", (error) =>
      this.road.logBrowserMode("warn", "[browser-mode/proxy] accept failed", error),
    );
    this.port = (this.#listener.address() as AddressInfo).port;
    this.#log(`listening on 127.0.0.1:${this.port} → PoP ${this.road.pop.host}:${this.road.pop.port}`);
    return this.port;
  }

  async #accept(socket: Socket): Promise<void> {
    this.#connections.add(socket);
    // After a CONNECT the server no longer listens for errors, and that of a refused client concerns nobody.
    socket.on("error", () => {}).on("close", () => this.#connections.delete(socket));
    const isOurs = await isOwnConnection(socket).catch(() => false);
    if (this.#isStopped || !isOurs) return void socket.destroy();
    this.#server.emit("connection", socket);
    socket.resume();
  }

  #forward(incoming: IncomingMessage, response: ServerResponse): void {
    const url = parseUrl(incoming.url ?? "");
    if (!url?.hostname) return void response.writeHead(400).end(incoming.url && "Bad Request");
    const port = Number(url.port || 80);
    const target = { host: url.hostname, port, value: `${url.hostname}:${port}` };
    const passage = new Passage(this.road, "HTTP", target, () => this.#underWay.delete(request));
    const request: PlainRequest = new PlainRequest(passage, incoming, response);
    this.#underWay.add(request);
    void request.forward(url);
  }

  #openTunnel(authority: string, client: Socket, earlyBytes: Buffer): void {
    const target = parseAuthority(authority);
    if (!target) return void refuseTunnel(client, "400 Bad Request");
    const passage = new Passage(this.road, "CONNECT", target, () => this.#underWay.delete(tunnel));
    const id = passage.entryId ?? `tunnel:${passage.startedAt}:${this.#unloggedTunnels++}`;
    const tunnel: Tunnel = new Tunnel(id, passage, client);
    this.#underWay.add(tunnel);
    void tunnel.open(earlyBytes);
  }

  #log(message: string, details?: object): void {
    this.road.logBrowserMode("log", `[browser-mode/proxy] env ${this.road.storeId} ${message}`, details);
  }
}

/** The port is read by hand, since a parsed address drops 80, which would then pass for 443. */
function parseAuthority(text: string): RouteTarget | undefined {
  const [, name, digits = "443"] = /^(\[[\da-f:.]+\]|[^\s:@/\\?#]+)(?::(\d+))?$/i.exec(text) ?? [];
  const host = name && parseUrl(`http://${name}`)?.hostname;
  const port = Number(digits);
  return host && port >= 1 && port <= 65_535 ? { host, port, value: `${name}:${digits}` } : undefined;
}
