/*
 * Waits on a local HTTP port for the redirect that ends an authorization, hands its address to
 * `onCallback` and shows the browser a result page. `current` holds the server in use: callers of
 * `ensureListening` share it, and a valid callback, `close` or a failed start lets go of it, so
 * that the next call makes a new one. Other requests get a 400 and leave the server up.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { MCP_OAUTH_CALLBACK_PATH, MCP_OAUTH_LOOPBACK_HOST, MCP_OAUTH_LOOPBACK_PORT } from "@korvane/protocol";
import { hasOneValue } from "./hasOneValue.ts";
import {
  OAUTH_INVALID_LINK_PAGE,
  OAUTH_UNDELIVERED_PAGE,
  type OAuthResultPage,
  renderOAuthResultPage,
  selectOAuthResultPage,
} from "./oauthResultPages.ts";

export interface McpOAuthLoopbackListenerOptions {
  onCallback(url: string): void;
  host?: string;
  port?: number;
}

/** Receives the browser's redirect on this machine. It takes one valid callback and then closes. */
export class McpOAuthLoopbackListener {
  private current: { server: Server; started: Promise<unknown> } | undefined;

  constructor(private readonly options: McpOAuthLoopbackListenerOptions) {}

  get isListening(): boolean {
    return this.current?.server.listening ?? false;
  }

  /**
   * Reads the port that was really bound, which matters when the option is 0 and the system
   * chooses one. Throws while nothing listens.
   */
  get callbackUrl(): string {
    const address = this.current?.server.address();
    if (!address || typeof address === "string") throw new Error("MCP_OAUTH_LOOPBACK_NOT_LISTENING");
    return `http://${this.options.host ?? MCP_OAUTH_LOOPBACK_HOST}:${address.port}${MCP_OAUTH_CALLBACK_PATH}`;
  }

  async ensureListening(): Promise<void> {
    // Assigned before the wait, so parallel callers share one server and one outcome.
    this.current ??= this.start();
    await this.current.started;
  }

  async close(): Promise<void> {
    const { current } = this;
    this.current = undefined;
    if (!current) return;
    // A start under way has to settle first. Its failure belongs to whoever called
    // `ensureListening`, not to this caller.
    await Promise.allSettled([current.started]);
    if (!current.server.listening) return;
    const closed = once(current.server.close(), "close");
    // A browser opens spare connections and keeps them, which would hold up the application's exit.
    current.server.closeAllConnections();
    await closed;
  }

  private start() {
    const { host = MCP_OAUTH_LOOPBACK_HOST, port = MCP_OAUTH_LOOPBACK_PORT } = this.options;
    const server: Server = createServer((request, response) => this.answer(server, request, response));
    const started = once(server.listen(port, host), "listening").catch((error) => {
      // `close` may have let go of this server meanwhile and another may have begun; that one must
      // stay.
      if (this.current?.server === server) this.current = undefined;
      throw error;
    });
    return { server, started };
  }

  private answer(server: Server, request: IncomingMessage, response: ServerResponse): void {
    // A server that was let go can still hold open connections, and a request on one of them must
    // not count as a second callback.
    const url = this.current?.server === server ? validCallback(request, this.callbackUrl) : undefined;
    if (!url) {
      writeHtmlResponse(response, 400, OAUTH_INVALID_LINK_PAGE);
      return;
    }

    // The port is free from here on, so that the agent can begin the next authorization at once.
    this.current = undefined;
    server.close();
    // Only once the page is out; sooner would cut off the answer itself.
    response.on("close", () => server.closeAllConnections());
    try {
      this.options.onCallback(url.href);
      writeHtmlResponse(response, 200, selectOAuthResultPage(url));
    } catch {
      writeHtmlResponse(response, 500, OAUTH_UNDELIVERED_PAGE);
    }
  }
}

function validCallback({ method, url: target = "" }: IncomingMessage, callbackUrl: string): URL | undefined {
  if (method !== "GET" || !URL.canParse(target, callbackUrl)) return undefined;
  const url = new URL(target, callbackUrl);
  const results = ["code", "error"].filter((name) => url.searchParams.has(name));
  // Exactly one of code and error, and a state, each given once and not blank.
  // "?code=c&error=e&state=s" yields two results and fails.
  const isComplete = results.length === 1 && [...results, "state"].every((name) => hasOneValue(url, name));
  // A request target may be a full address, which would replace the base, so the origin is
  // compared along with the path.
  return isComplete && url.origin + url.pathname === callbackUrl ? url : undefined;
}

function writeHtmlResponse(response: ServerResponse, status: number, page: OAuthResultPage): void {
  response.writeHead(status, {
    "content-type": "text/html; charset=utf-8",
    "cache-control": "no-store",
    "referrer-policy": "no-referrer",
    connection: "close",
  });
  response.end(renderOAuthResultPage(page));
}
