import type { Socket } from "node:net";
import type { Passage } from "./Passage.ts";

type Side = "client" | "target";

const ESTABLISHED = "HTTP/1.1 200 Connection Established\r\nProxy-Agent: korvane-local/1.0\r\n\r\n";
/** How a browser leaves a connection that it no longer needs. */
const ORDINARY_ENDS = ["EPIPE", "ECONNRESET"];
const REFUSAL_GRACE_MS = 1000;

/** The answer to one CONNECT. It closes once, whichever of browser, target and store goes first. */
export class Tunnel {
  #established: { upstream: Socket; at: number } | undefined;
  #initialDataBytes = 0;
  readonly #endings = { clientEnded: false, targetEnded: false };

  constructor(
    private readonly id: string,
    private readonly passage: Passage,
    private readonly client: Socket,
  ) {}

  async open(earlyBytes: Buffer): Promise<void> {
    const { client, passage } = this;
    this.#initialDataBytes = earlyBytes.length;
    passage.bytes.sentBytes = earlyBytes.length;
    this.#watch("client", client);
    let upstream: Socket;
    try {
      upstream = await passage.openUpstream();
    } catch (error) {
      if (!this.passage.end()) return;
      passage.fail(passage.logFailure(error, "route_connect", 502), 502);
      return refuseTunnel(client, "502 Bad Gateway");
    }

    this.#established = { upstream, at: Date.now() };
    this.#watch("target", upstream);
    client.write(ESTABLISHED);
    if (earlyBytes.length > 0) upstream.write(earlyBytes);
    client.on("data", (chunk) => (passage.bytes.sentBytes += chunk.length)).pipe(upstream);
    upstream.on("data", (chunk) => (passage.bytes.receivedBytes += chunk.length)).pipe(client);
  }

  /** Without an error: a tunnel that was established has done its work. */
  close(): void {
    if (!this.passage.end()) return;
    if (this.#established) this.passage.complete(200);
    else this.passage.fail("tunnel_closed_before_established");
    this.client.destroy();
  }

  #watch(side: Side, socket: Socket): void {
    socket.on("end", () => (this.#endings[`${side}Ended`] = true));
    socket.on("error", (error: NodeJS.ErrnoException) => {
      const isOrdinary = side === "client" && this.#established && ORDINARY_ENDS.includes(error.code ?? "");
      if (isOrdinary) this.close();
      else this.#fail(side, error);
    });
    socket.on("close", () => {
      // The last bytes of the side that has left may still be waiting for a slow reader on the other.
      const other = side === "client" ? this.#established?.upstream : this.client;
      if (other && other.writableLength > 0 && !other.destroyed) other.end(() => this.close());
      else this.close();
    });
  }

  #fail(side: Side, error: Error): void {
    if (!this.passage.end()) return;
    const { passage } = this;
    const established = this.#established;
    const statusCode = established ? 200 : 502;
    passage.fail(`${side}: ${passage.logFailure(error, "tunnel", statusCode)}`, statusCode);
    if (established) {
      passage.warn("tunnel closed", {
        tunnelId: this.id,
        networkStage: "tunnel_closed",
        statusCode,
        connectDurationMs: established.at - passage.startedAt,
        tunnelDurationMs: Date.now() - established.at,
        initialDataBytes: this.#initialDataBytes,
        tunnelCloseSource: side,
        tunnelOutcome: "failed",
        closeHadError: true,
        ...this.#endings,
      });
    }
    this.client.destroy();
  }
}

/** Leaves the client a moment to read the answer: closing over its unread bytes would reset the connection. */
export function refuseTunnel(client: Socket, status: "400 Bad Request" | "502 Bad Gateway"): void {
  const timer = setTimeout(() => client.destroy(), REFUSAL_GRACE_MS).unref();
  client.once("close", () => clearTimeout(timer));
  client.resume().end(`HTTP/1.1 ${status}\r\n\r\n`);
}
