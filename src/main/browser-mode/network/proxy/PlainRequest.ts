import { type IncomingMessage, request, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import type { NetworkStage } from "./classifyProxyError.ts";
import type { Passage } from "./Passage.ts";
import { ProxyError } from "./ProxyError.ts";

/** As much as a browser takes itself. Node's own limit would refuse a site with many cookies. */
export const MAX_HEADER_BYTES = 256 * 1024;

/** A request for an http address, sent on over a connection of its own. Both bodies are streamed. */
export class PlainRequest {
  constructor(
    private readonly passage: Passage,
    private readonly incoming: IncomingMessage,
    private readonly response: ServerResponse,
  ) {}

  async forward(url: URL): Promise<void> {
    this.response.on("close", () => this.close());
    let upstream: Socket;
    try {
      upstream = await this.passage.openUpstream();
    } catch (error) {
      return this.#fail(error, "route_connect");
    }
    try {
      this.#relay(await this.#send(url, upstream));
    } catch (error) {
      this.#fail(error, "http_forward");
    }
  }

  /** The browser or the store has gone before the answer was whole. That is no fault of the road, so none is logged. */
  close(): void {
    if (this.passage.end()) this.passage.fail("request_cancelled");
  }

  #send({ pathname, search }: URL, upstream: Socket): Promise<IncomingMessage> {
    const { incoming, passage } = this;
    return new Promise((resolve, reject) => {
      const forwarded = request({
        createConnection: () => upstream,
        method: incoming.method,
        path: pathname + search,
        // Raw, since order and spelling are part of how a browser is recognized. One is spelled so for proxies only.
        headers: incoming.rawHeaders.map((text) => (text === "Proxy-Connection" ? "Connection" : text)),
        maxHeaderSize: MAX_HEADER_BYTES,
      });
      forwarded.on("response", resolve).on("error", reject);
      forwarded.on("upgrade", () => reject(new Error("Another protocol needs a tunnel")));
      incoming.on("data", (chunk) => (passage.bytes.sentBytes += chunk.length)).pipe(forwarded);
    });
  }

  #relay(answer: IncomingMessage): void {
    const { passage, response } = this;
    const { statusCode = 502 } = answer;
    answer.on("error", (error) => this.#fail(error, "upstream_response", statusCode));
    response.sendDate = false;
    response.writeHead(statusCode, answer.rawHeaders);
    answer.on("data", (chunk) => (passage.bytes.receivedBytes += chunk.length)).pipe(response);
    answer.on("end", () => {
      if (!this.passage.end()) return;
      passage.complete(statusCode);
      if (statusCode < 500) return;
      const error = new ProxyError("Upstream returned an HTTP error", "HTTP_STATUS", statusCode);
      passage.logFailure(error, "upstream_response", statusCode);
    });
  }

  #fail(error: unknown, stage: NetworkStage, statusCode = 502): void {
    if (!this.passage.end()) return;
    const { passage, response } = this;
    passage.fail(passage.logFailure(error, stage, statusCode), statusCode);
    // Ending an answer that has begun would make half of a page look whole.
    if (response.headersSent) response.write("", () => response.destroy());
    else response.writeHead(502, { connection: "close", "content-length": 0 }).end();
  }
}
