import { randomBytes, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream/promises";
import { FILE_PREVIEW_ORIGIN } from "@korvane/protocol";
import type { Previews } from "../api/desktop.ts";
import { PAGE_ORIGIN } from "../pageOrigin.ts";
import { fetchFile } from "./fetchFile.ts";
import { toLoadable } from "./toLoadable.ts";

const SECRET_HEADER = "x-shell-key";

/**
 * These hold over the handler's own: only our pages may read a preview, and no preview tells its address. Nor does any
 * run as a script by its looks alone: a previewed report could read the values of a file such as ".env" that way.
 */
const FIXED_HEADERS = {
  "access-control-allow-origin": PAGE_ORIGIN,
  "access-control-expose-headers": "accept-ranges, content-length, content-range",
  "referrer-policy": "no-referrer",
  "x-content-type-options": "nosniff",
};

/** Where the browser must send a request for the preview origin, and the header that lets it in. */
export interface PreviewEntrance {
  url: string;
  header: { name: string; value: string };
}

/** Streams previews to pages from a loopback port, which keeps large files off the line to the browser. */
export class PreviewServer implements Previews {
  /** Random for each launch, so that an embedded foreign frame can't name a file. */
  readonly origin = `https://${randomBytes(16).toString("hex")}.preview.invalid`;
  readonly fetchFile = fetchFile;
  readonly #secret = randomBytes(32).toString("hex");
  readonly #server = createServer((incoming, outgoing) => void this.#serve(incoming, outgoing));
  #entrance: Promise<PreviewEntrance> | undefined;
  #handler: Parameters<Previews["handle"]>[0] | undefined;

  constructor(private readonly log: (message: string) => void) {}

  handle(handler: (request: Request) => Promise<Response>): void {
    this.#handler = handler;
  }

  loadable(address: string): string {
    return toLoadable(address, this.origin);
  }

  /** Opens the port on first use. */
  listen(): Promise<PreviewEntrance> {
    this.#entrance ??= once(this.#server.listen(0, "127.0.0.1").unref(), "listening").then(() => ({
      url: `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`,
      header: { name: SECRET_HEADER, value: this.#secret },
    }));
    return this.#entrance;
  }

  close(): void {
    this.#server.close().closeAllConnections();
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    if (!this.#knowsSecret(incoming)) {
      outgoing.writeHead(403).end();
      return;
    }
    const abandoned = new AbortController();
    outgoing.once("close", () => abandoned.abort());
    const response = await this.#answer(incoming, abandoned.signal);
    try {
      outgoing.writeHead(response.status, { ...Object.fromEntries(response.headers), ...FIXED_HEADERS });
      await pipeline(response.body ?? [], outgoing);
    } catch {
      // Pages drop requests all the time, as when a video seeks; a failed read reaches them as a broken answer.
      outgoing.destroy();
    }
  }

  async #answer({ method, url, headersDistinct }: IncomingMessage, signal: AbortSignal): Promise<Response> {
    if (method === "OPTIONS") {
      return new Response(null, { status: 204, headers: { "access-control-allow-headers": "*" } });
    }
    if (!this.#handler) return new Response(null, { status: 404 });
    try {
      const headers = new Headers();
      for (const [name, values = []] of Object.entries(headersDistinct)) {
        if (name !== SECRET_HEADER && name !== "host") headers.set(name, values.join(", "));
      }
      // The browser gives every https address a path; the original of "/?path=…" has none.
      const address = FILE_PREVIEW_ORIGIN + (url ?? "").replace(/^\/(?=\?|$)/, "");
      return await this.#handler(new Request(address, { method, headers, signal }));
    } catch (error) {
      this.log(`A preview could not be made: ${error}`);
      return new Response(null, { status: 500 });
    }
  }

  #knowsSecret({ headers }: IncomingMessage): boolean {
    const [given, wanted] = [Buffer.from(String(headers[SECRET_HEADER])), Buffer.from(this.#secret)];
    return given.length === wanted.length && timingSafeEqual(given, wanted);
  }
}
