/*
 * Adds TLS to a listener that accepts plain connections, by passing each raw socket to an https
 * server that never listens itself. The first connection, or a call of `whenReady`, loads the
 * certificates from the folder or makes them; later ones share the same promise. Ordinary requests
 * go to the given listener and CONNECT requests to the point of presence. `close` ends the open
 * sockets as well as the port.
 */
import type { RequestListener } from "node:http";
import { createServer, type Server as SecureServer } from "node:https";
import type { Server, Socket } from "node:net";
import { join } from "node:path";
import { readJsonFile, replaceFileSync } from "@korvane/files";
import type { z } from "@korvane/protocol";
import { check, nonEmptyText, openRecord } from "@korvane/protocol";
import type { PointOfPresence } from "../marketplace/PointOfPresence.ts";

const VALID_MS = 10 * 365 * 24 * 3_600_000;

/**
 * Checked on every load: a stored file that lacks one of these texts is replaced by a new set.
 */
const Certificates = openRecord({ root: nonEmptyText, key: nonEmptyText, cert: nonEmptyText });
type Certificates = z.infer<typeof Certificates>;

/** Serves https and tunnels on a port that listens already. Its keys are made when first needed; a connection waits for them. */
export class TlsPort {
  /**
   * Holds the promise and not the server, so connections that arrive while the keys are being made
   * don't start a second set.
   */
  #secure: Promise<SecureServer> | undefined;
  readonly #sockets = new Set<Socket>();

  constructor(
    private readonly listener: Server,
    private readonly dir: string,
    private readonly answer: RequestListener,
    private readonly pointOfPresence: PointOfPresence,
  ) {
    listener.on("connection", (socket) => {
      this.#sockets.add(socket);
      // An error event without a listener would be thrown and could end the process. The close
      // that follows takes the socket out of the set.
      socket.on("error", () => {}).on("close", () => this.#sockets.delete(socket));
      this.whenReady().then(
        (secure) => socket.destroyed || secure.emit("connection", socket),
        () => socket.destroy(),
      );
    });
  }

  /** From then on the folder holds ca.pem. */
  whenReady(): Promise<SecureServer> {
    this.#secure ??= certificatesIn(this.dir).then(({ key, cert }) =>
      createServer({ key, cert }, this.answer).on("connect", (request, socket, earlyBytes) => {
        this.pointOfPresence.openTunnel(request, socket, earlyBytes).catch(() => socket.destroy());
      }),
    );
    return this.#secure;
  }

  async close(): Promise<void> {
    // The callback comes only once all connections have ended, so the sockets must be destroyed
    // before this is awaited.
    const closed = new Promise((resolve) => this.listener.close(resolve));
    for (const socket of this.#sockets) socket.destroy();
    // `allSettled` accepts both a server that was never needed and certificates that failed.
    // Waiting for them also means that a load under way has finished with the folder.
    await Promise.allSettled([closed, this.#secure]);
  }
}

async function certificatesIn(dir: string): Promise<Certificates> {
  const path = join(dir, "tls.json");
  const stored = check(Certificates, readJsonFile(path));
  const certificates = stored.ok ? stored.value : await makeCertificates();
  // Readable by the owner only, since it holds the host's private key.
  if (!stored.ok) replaceFileSync(path, JSON.stringify(certificates), { mode: 0o600 });
  replaceFileSync(join(dir, "ca.pem"), certificates.root);
  return certificates;
}

/** The root's key is thrown away, so trusting the root lets nobody pass for another site. */
async function makeCertificates(): Promise<Certificates> {
  const { generate } = await import("selfsigned");
  const common = { keyType: "ec", algorithm: "sha256", notAfterDate: new Date(Date.now() + VALID_MS) } as const;
  const root = await generate([{ name: "commonName", value: "Korvane local services" }], {
    ...common,
    extensions: [
      { name: "basicConstraints", cA: true, critical: true },
      { name: "keyUsage", keyCertSign: true, critical: true },
    ],
  });
  // Signed by the root and valid for both the name and the address, as clients compare the
  // certificate with whichever they connected to.
  const host = await generate([{ name: "commonName", value: "localhost" }], {
    ...common,
    ca: { key: root.private, cert: root.cert },
    extensions: [
      { name: "basicConstraints", cA: false },
      { name: "keyUsage", digitalSignature: true, critical: true },
      { name: "extKeyUsage", serverAuth: true },
      {
        name: "subjectAltName",
        altNames: [
          { type: 2, value: "localhost" },
          { type: 7, ip: "127.0.0.1" },
        ],
      },
    ],
  });
  return { root: root.cert, key: host.private, cert: host.cert };
}
