import { randomBytes, randomInt, timingSafeEqual } from "node:crypto";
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
const STAMP_HEADER = "x-shell-stamp";
export const FRAME_HEADER = "x-shell-frame";

/**
 * These hold over the handler's own: only our pages may read a preview, and no preview tells its address. Nor does any
 * run as a script by its looks alone: a previewed report could read the values of a file such as ".env" that way.
 */
const FIXED_HEADERS = {
  "access-control-allow-origin": PAGE_ORIGIN,
  "access-control-expose-headers": "accept-ranges, content-length, content-range",
  "referrer-policy": "no-referrer",
  "x-content-type-options": "nosniff",
  // The frame that shows a preview may forbid it to load anything else.
  "allow-csp-from": "*",
};

/** Where the browser must send a request, and the header that lets it in. */
export interface PreviewEntrance {
  url: string;
  /** For a request to the preview origin. */
  header: { name: string; value: string };
  /** For a page's own script. Another key, so that no previewed document can ask for one, nor a script for a preview. */
  scriptHeader: { name: string; value: string };
  /** Every script's answer bears it, and no request. */
  stamp: { name: string; value: string };
}

/**
 * What lasts from launch to launch, as the browser keeps scripts by their address. When this process dies, another
 * user's may take the port at once, and the browser would keep its answers too: the stamp tells them from ours.
 */
interface Kept {
  port: number;
  stamp: string;
}

/** Systems lend higher ones to outgoing connections, so the next launch might find its port taken. */
const lastingPort = () => randomInt(20_000, 32_768);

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

  /** `keptFile` names what holds port and stamp for the next launch. */
  constructor(
    private readonly log: (message: string) => void,
    private readonly keptFile?: () => string,
  ) {}

  handle(handler: Parameters<Previews["handle"]>[0]): void {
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
    this.#entrance ??= this.#openPort().then(({ port, stamp }) => ({
      url: `http://127.0.0.1:${port}`,
      header: { name: SECRET_HEADER, value: this.#secret },
      scriptHeader: { name: SECRET_HEADER, value: this.#scriptSecret },
      stamp: { name: STAMP_HEADER, value: stamp },
    }));
    return this.#entrance;
  }

  /** The last launch's port, unless it is taken. */
  async #openPort(): Promise<Kept> {
    const listenOn = async (port: number) => {
      await once(this.#server.listen(port, "127.0.0.1").unref(), "listening");
      return (this.#server.address() as AddressInfo).port;
    };
    const file = this.keptFile?.();
    const last = file ? readKept(file) : undefined;
    const port = await listenOn(last?.port ?? lastingPort())
      .catch(() => listenOn(lastingPort()))
      .catch(() => listenOn(0));
    const kept = { port, stamp: last?.stamp ?? randomBytes(32).toString("hex") };
    if (file && port !== last?.port) keep(file, kept);
    return kept;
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
      outgoing.writeHead(response.status, {
        ...Object.fromEntries(response.headers),
        ...FIXED_HEADERS,
        ...(incoming.headers["sec-required-csp"] && { "connection-allowlist": `("${this.origin}/*")` }),
      });
      await pipeline(response.body ?? [], outgoing);
    } catch {
      // Pages drop requests all the time, as when a video seeks; a failed read reaches them as a broken answer.
      outgoing.destroy();
    }
  }

  async #serveScript({ url = "" }: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const { stamp } = await this.listen();
    const script = await this.#readScript?.(url.replace(/\?.*/, ""));
    if (!script?.ok) {
      outgoing.writeHead(404).end();
      return;
    }
    // For ever: the build puts a digest of the content into each script's name.
    const lasting = { "cache-control": "private, max-age=31536000, immutable", [stamp.name]: stamp.value };
    outgoing.writeHead(200, { ...script.headers, ...FIXED_HEADERS, ...lasting }).end(script.body);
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
      return await this.#handler(new Request(address, { method, headers, signal }), headers.get(FRAME_HEADER) ?? "");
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

/** Nothing, unless the file names a port that needs no special rights. */
function readKept(file: string): Kept | undefined {
  try {
    const [, port, stamp = ""] = /^(\d+) ([\da-f]{64})$/.exec(readFileSync(file, "utf8")) ?? [];
    return Number(port) > 1023 && Number(port) < 65536 ? { port: Number(port), stamp } : undefined;
  } catch {
    return undefined;
  }
}

function keep(file: string, { port, stamp }: Kept): void {
  try {
    writeFileSync(file, `${port} ${stamp}`, { mode: 0o600 });
  } catch {
    // The next launch takes another port, and compiles once more.
  }
}
