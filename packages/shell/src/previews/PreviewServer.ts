import { randomBytes, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream/promises";
import { FILE_PREVIEW_ORIGIN } from "@korvane/protocol";
import type { Previews } from "../api/desktop.ts";
import type { PageFile } from "../chromium/requests/PageFiles.ts";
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

/** Where the browser must send a request, and the header that lets it in. */
export interface PreviewEntrance {
  url: string;
  /** For a request to the preview origin. */
  header: { name: string; value: string };
  /** For a page's own script. Another key, so that no previewed document can ask for one, nor a script for a preview. */
  scriptHeader: { name: string; value: string };
}

type ReadScript = (pathname: string) => Promise<PageFile>;

/**
 * Streams previews to pages from a loopback port, which keeps large files off the line to the browser. The pages'
 * scripts come from here too: what has passed through that line, the browser compiles anew at every start.
 */
export class PreviewServer implements Previews {
  /** Random for each launch, so that an embedded foreign frame can't name a file. */
  readonly origin = `https://${randomBytes(16).toString("hex")}.preview.invalid`;
  readonly fetchFile = fetchFile;
  readonly #secret = randomBytes(32).toString("hex");
  readonly #scriptSecret = randomBytes(32).toString("hex");
  readonly #server = createServer((incoming, outgoing) => void this.#serve(incoming, outgoing));
  #entrance: Promise<PreviewEntrance> | undefined;
  #handler: Parameters<Previews["handle"]>[0] | undefined;

  #readScript: ReadScript | undefined;

  /** `portFile` names where the port is kept for the next launch. */
  constructor(
    private readonly log: (message: string) => void,
    private readonly portFile?: () => string,
  ) {}

  handle(handler: (request: Request) => Promise<Response>): void {
    this.#handler = handler;
  }

  handleScripts(read: ReadScript): void {
    this.#readScript = read;
  }

  loadable(address: string): string {
    return toLoadable(address, this.origin);
  }

  /** Opens the port on first use. */
  listen(): Promise<PreviewEntrance> {
    this.#entrance ??= this.#openPort().then((port) => ({
      url: `http://127.0.0.1:${port}`,
      header: { name: SECRET_HEADER, value: this.#secret },
      scriptHeader: { name: SECRET_HEADER, value: this.#scriptSecret },
    }));
    return this.#entrance;
  }

  /** The last launch's port, unless it is taken: the browser keeps scripts by their address. */
  async #openPort(): Promise<number> {
    const listenOn = async (port: number) => {
      await once(this.#server.listen(port, "127.0.0.1").unref(), "listening");
      return (this.#server.address() as AddressInfo).port;
    };
    const file = this.portFile?.();
    const last = file ? readPort(file) : 0;
    const port = await listenOn(last).catch(() => listenOn(0));
    if (file && port !== last) keepPort(file, port);
    return port;
  }

  close(): void {
    this.#server.close().closeAllConnections();
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    if (isKey(incoming, this.#scriptSecret)) return this.#serveScript(incoming, outgoing);
    if (!isKey(incoming, this.#secret)) {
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

  async #serveScript({ url = "" }: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const script = await this.#readScript?.(url.replace(/\?.*/, ""));
    if (!script?.ok) {
      outgoing.writeHead(404).end();
      return;
    }
    // For ever: the build puts a digest of the content into each script's name.
    const keep = { "cache-control": "private, max-age=31536000, immutable" };
    outgoing.writeHead(200, { ...script.headers, ...FIXED_HEADERS, ...keep }).end(script.body);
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
}

function isKey({ headers }: IncomingMessage, secret: string): boolean {
  const [given, wanted] = [Buffer.from(String(headers[SECRET_HEADER])), Buffer.from(secret)];
  return given.length === wanted.length && timingSafeEqual(given, wanted);
}

/** 0, which stands for any free port, unless the file names one that needs no special rights. */
function readPort(file: string): number {
  try {
    const port = Number(readFileSync(file, "utf8"));
    return Number.isInteger(port) && port > 1023 && port < 65536 ? port : 0;
  } catch {
    return 0;
  }
}

function keepPort(file: string, port: number): void {
  try {
    writeFileSync(file, String(port), { mode: 0o600 });
  } catch {
    // The next launch takes another port, and compiles once more.
  }
}
