import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { systemErrorCode } from "@korvane/files";
import { KORVANE_BROWSER_EXTENSION_ORIGIN } from "@korvane/protocol";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { parseUrl } from "#shared/parseUrl.ts";
import { type Answer, json, NOT_FOUND, Refusal, sendAnswer } from "./answers.ts";
import { BrowserKeys } from "./BrowserKeys.ts";
import type { BrowserServerParts } from "./BrowserServerParts.ts";
import { Registrations } from "./Registrations.ts";
import { answerRoute } from "./Route.ts";
import { createRouteTable, type RouteTable } from "./routeTable.ts";
import { ServerRequest } from "./ServerRequest.ts";
import { staticFile } from "./staticFile.ts";

const PREFERRED_PORT = 19_876;

/** Where the extension and the shell pages of every browser reach the application. It listens on this computer only. */
export class BrowserServer extends Registrations {
  readonly keys = new BrowserKeys();
  private readonly routes: RouteTable;
  private server: Server | undefined;
  private listening: Promise<number> | undefined;

  constructor(private readonly parts: BrowserServerParts) {
    super();
    this.routes = createRouteTable(parts, this.registered);
    this.setUiLocale(parts.shell.app.systemLocale());
  }

  /** 0 while it isn't listening. */
  get actualPort(): number {
    return (this.server?.address() as AddressInfo | null | undefined)?.port ?? 0;
  }

  url(path: string): string {
    return `http://127.0.0.1:${this.actualPort}/${path.replaceAll("\\", "/").replace(/^\//, "")}`;
  }

  /** Gives the port. A further start changes only the folder that files are served from. */
  start(baseDir: string): Promise<number> {
    this.registered.baseDir = baseDir;
    this.listening ??= this.listenOnPreferredPort().catch((error) => {
      this.stop();
      throw error;
    });
    return this.listening;
  }

  stop(): void {
    this.server?.close().closeAllConnections();
    this.server = undefined;
    this.listening = undefined;
  }

  private async listenOnPreferredPort(): Promise<number> {
    const { preferredPort = PREFERRED_PORT, logBrowserMode } = this.parts;
    try {
      return await this.listen(preferredPort);
    } catch (error) {
      if (systemErrorCode(error) !== "EADDRINUSE" || preferredPort === 0) throw error;
      logBrowserMode("warn", `[browser-server] port ${preferredPort} in use, falling back to a dynamic port`);
      return this.listen(0);
    }
  }

  private async listen(port: number): Promise<number> {
    this.server = createServer((incoming, response) => {
      this.answer(new ServerRequest(incoming, this.keys))
        .then((answer) => sendAnswer(response, answer))
        .catch((error) => response.destroy(error));
    });
    await once(this.server.listen(port, "127.0.0.1"), "listening");
    return this.actualPort;
  }

  private async answer(request: ServerRequest): Promise<Answer> {
    const asksShellHost = isForShellHost(request, this.parts.settings.shellWeb.url);
    const route = asksShellHost ? this.routes.ofShellHost(request) : this.routes.ofLoopback(request);
    // The browser asks on our extension's behalf whether it may send the key.
    const isPreflight = request.method === "OPTIONS" && request.header("origin") === KORVANE_BROWSER_EXTENSION_ORIGIN;
    if (request.callerStoreId === undefined && !isPreflight && !route?.isPublic) {
      return json(route?.refusal ?? { error: "korvane extension origin required" }, 403);
    }
    if (!route) return asksShellHost ? NOT_FOUND : staticFile(this.registered.baseDir, request.path);
    return answerRoute(route, request, (error) => {
      if (error instanceof Refusal) return json({ error: error.message }, error.status);
      this.parts.logBrowserMode("error", `[browser-server] ${request.path} failed`, summarizeError(error));
      return json({ error: "internal error" }, 500);
    });
  }
}

/** Then it is answered as the shell web host. */
function isForShellHost(request: ServerRequest, shellWebUrl: string): boolean {
  const hostName = request.header("host")?.toLowerCase().replace(/:.*/, "");
  return hostName !== "127.0.0.1" && hostName !== "localhost" && hostName === parseUrl(shellWebUrl)?.hostname;
}
