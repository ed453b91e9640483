import { PAGE_ORIGIN } from "../../pageOrigin.ts";
import { FRAME_HEADER, type PreviewEntrance, type PreviewServer } from "../../previews/PreviewServer.ts";
import { type DevToolsSession, ignoreDevToolsError } from "../devtools/DevToolsPipe.ts";
import type { Header, PausedRequest } from "../devtools/protocol.ts";
import type { PageFile } from "./PageFiles.ts";

export interface RequestRules {
  readPageFile(pathname: string): Promise<PageFile>;
  policyDigest(): string;
  previews: PreviewServer;
  apiOrigins: string[];
}

/** What the guard needs to know of the top frame that asks for a document. */
export type TopFrame =
  { type: "window"; onLoadFailed(error: string): void } | { type: "stray"; onRefused(url: string): void };

/** Chromium's own pages: the PDF viewer and the developer tools. */
const BUILT_IN = /^(chrome|chrome-extension|devtools):/;

/** Named by the build after its content. */
const BUILT_FILE = /^\/assets\/[\w.-]+$/;

/** Serves our pages and previews, lets them read the cloud's answers, and keeps every window on its page. */
export class RequestGuard {
  readonly #apiOrigins: Set<string>;
  /** Where the scripts of our windows are sent for. */
  #scriptServer: PreviewEntrance | undefined;

  constructor(
    private readonly browser: DevToolsSession,
    private readonly rules: RequestRules,
    private readonly topFrame: (frameId: string) => TopFrame | undefined,
  ) {
    this.#apiOrigins = new Set(rules.apiOrigins.map((address) => new URL(address).origin));
  }

  async enable(): Promise<void> {
    this.browser.on("Fetch.requestPaused", (paused) => {
      this.#answer(paused).catch((error) => {
        this.#fail(paused, "Failed");
        ignoreDevToolsError(error);
      });
    });
    const origins = [PAGE_ORIGIN, this.rules.previews.origin, ...this.#apiOrigins];
    await this.browser.send("Fetch.enable", {
      patterns: [
        ...origins.map((origin) => ({ urlPattern: `${origin}/*` })),
        { urlPattern: "*", resourceType: "Document" },
      ],
    });
  }

  async #answer(paused: PausedRequest): Promise<void> {
    const url = new URL(paused.request.url);
    const top = paused.resourceType === "Document" ? this.topFrame(paused.frameId) : undefined;
    const isAllowedOnTop = BUILT_IN.test(url.protocol) || (top?.type === "window" && url.origin === PAGE_ORIGIN);
    if (top && !isAllowedOnTop) {
      // Unlike any other reason, this one leaves the present page where it is.
      this.#fail(paused, "Aborted");
      if (top.type === "stray") top.onRefused(url.href);
    } else if (url.origin === this.#scriptServer?.url && hasAnswer(paused)) await this.#passScript(paused, url);
    else if (url.origin === PAGE_ORIGIN && BUILT_FILE.test(url.pathname)) await this.#serveBuiltFile(paused, url, top);
    else if (url.origin === PAGE_ORIGIN) await this.#servePageFile(paused, url, top);
    else if (url.origin === this.rules.previews.origin) await this.#forwardPreview(paused, url);
    else if (this.#apiOrigins.has(url.origin) && headerOf(paused, "origin") === PAGE_ORIGIN) this.#openApi(paused);
    else this.browser.post("Fetch.continueRequest", { requestId: paused.requestId });
  }

  async #servePageFile({ requestId }: PausedRequest, url: URL, top: TopFrame | undefined): Promise<void> {
    const file = await this.rules.readPageFile(url.pathname);
    if (!file.ok && top?.type === "window") top.onLoadFailed(file.error);
    await this.browser.send("Fetch.fulfillRequest", {
      requestId,
      responseCode: file.ok ? 200 : file.status,
      responseHeaders: toHeaders(file.ok ? file.headers : { "content-type": "text/plain; charset=utf-8" }),
      body: (file.ok ? file.body : Buffer.from(`${url.pathname} could not be loaded.`)).toString("base64"),
    });
  }

  /**
   * A window's scripts come from the loopback server, since the browser keeps them compiled then. A worker's own script
   * doesn't count as one here, and so brings the present content policy with it.
   */
  async #serveBuiltFile(paused: PausedRequest, url: URL, top: TopFrame | undefined): Promise<void> {
    const isForWindow = this.topFrame(paused.frameId)?.type === "window";
    // Foreign frames can hide their address, but not give ours.
    if (!isForWindow && !headerOf(paused, "referer")?.startsWith(`${PAGE_ORIGIN}/`)) {
      return this.#fail(paused, "Failed");
    }
    const isKept = isForWindow && paused.resourceType === "Script";
    const server = isKept ? await this.rules.previews.listen().catch(() => undefined) : undefined;
    if (!server) return this.#servePageFile(paused, url, top);
    this.#scriptServer = server;
    this.browser.post("Fetch.continueRequest", {
      requestId: paused.requestId,
      url: `${server.url}${url.pathname}?${this.rules.policyDigest()}`,
      headers: [...toHeaders(paused.request.headers), server.scriptHeader],
      interceptResponse: true,
    });
  }

  /**
   * Only with our stamp, as the browser may have kept a stranger's answer. And where something keeps it from a loopback
   * port, the application must start all the same.
   */
  async #passScript(paused: PausedRequest, url: URL): Promise<void> {
    const { responseStatusCode, responseHeaders = [] } = paused;
    const { name: stamp, value: ours } = this.#scriptServer?.stamp ?? {};
    const isOurs = responseHeaders.some(({ name, value }) => name.toLowerCase() === stamp && value === ours);
    if (responseStatusCode !== 200 || !isOurs) return this.#servePageFile(paused, url, undefined);
    this.browser.post("Fetch.continueResponse", { requestId: paused.requestId });
  }

  async #forwardPreview({ requestId, request, frameId }: PausedRequest, url: URL): Promise<void> {
    const server = await this.rules.previews.listen();
    this.browser.post("Fetch.continueRequest", {
      requestId,
      url: server.url + url.pathname + url.search,
      // The browser reads none that it has kept: after our end, a stranger may have answered at this port.
      headers: [
        ...toHeaders({ ...request.headers, "cache-control": "no-cache", [FRAME_HEADER]: frameId }),
        server.header,
      ],
    });
  }

  /** The cloud knows nothing of our origin, so the access-control headers are added here. */
  #openApi(paused: PausedRequest): void {
    const { requestId, responseStatusCode, responseStatusText, responseHeaders = [] } = paused;
    const askedMethod = headerOf(paused, "access-control-request-method");
    const access = { "access-control-allow-origin": PAGE_ORIGIN, "access-control-allow-credentials": "true" };
    if (responseStatusCode !== undefined) {
      const kept = responseHeaders.filter(({ name }) => !/^access-control-/i.test(name));
      // With credentials, "*" would be read as a header's name.
      const exposed = { "access-control-expose-headers": kept.map(({ name }) => name).join(",") };
      this.browser.post("Fetch.continueResponse", {
        requestId,
        responseCode: responseStatusCode,
        responsePhrase: responseStatusText || "-",
        responseHeaders: [...kept, ...toHeaders({ ...access, ...exposed })],
      });
    } else if (paused.request.method === "OPTIONS" && askedMethod) {
      this.browser.post("Fetch.fulfillRequest", {
        requestId,
        responseCode: 204,
        responseHeaders: toHeaders({
          ...access,
          "access-control-allow-methods": askedMethod,
          "access-control-allow-headers": headerOf(paused, "access-control-request-headers") ?? "",
        }),
      });
    } else {
      this.browser.post("Fetch.continueRequest", { requestId, interceptResponse: !paused.responseErrorReason });
    }
  }

  #fail({ requestId }: PausedRequest, errorReason: "Aborted" | "Failed"): void {
    this.browser.post("Fetch.failRequest", { requestId, errorReason });
  }
}

/** The browser asks twice about some requests: the second time, their answer has come, or has failed to. */
function hasAnswer({ responseStatusCode, responseErrorReason }: PausedRequest): boolean {
  return responseStatusCode !== undefined || responseErrorReason !== undefined;
}

function headerOf({ request }: PausedRequest, name: string): string | undefined {
  return Object.entries(request.headers).find(([key]) => key.toLowerCase() === name)?.[1];
}

function toHeaders(fields: Record<string, string>): Header[] {
  return Object.entries(fields).map(([name, value]) => ({ name, value }));
}
