import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { BROWSER_KEY_HEADER } from "@korvane/protocol";
import { createTestShell, type TestShellOptions } from "@korvane/shell/testing";
import { onTestFinished } from "vitest";
import { temporaryFolder } from "../../../app/temporaryFolder.fixture.ts";
import { startTestManagement } from "../management/management.fixture.ts";
import { BrowserServer } from "./BrowserServer.ts";
import type { BrowserServerParts } from "./BrowserServerParts.ts";

export const PROJECT = join(import.meta.dirname, "../../../../..");

interface Ask {
  /** The store whose browser's key goes along: "s1" unless told otherwise. A stranger has none. */
  from?: string | "stranger";
  /** POST with a body, else GET. */
  method?: string;
  headers?: Record<string, string>;
  /** Text and bytes go as they are, anything else as JSON. */
  body?: unknown;
}

/** A listening server, in the session of Ann at Acme on the local services. */
export async function startTestServer(changes: Partial<BrowserServerParts> = {}, shellOptions?: TestShellOptions) {
  const session = await startTestManagement();
  const { services, management, coordinator, logBrowserMode } = session;
  const shell = createTestShell({ userData: temporaryFolder(), ...shellOptions });
  const shellWeb = { url: String(services.env.KORVANE_SHELL_WEB_ORIGIN), configured: true };
  const parts: BrowserServerParts = {
    shell,
    settings: { shellWeb, business: { url: services.url, configured: true } },
    getAppContext: coordinator.getAppContext,
    getFreshAccessToken: async () => (await coordinator.ensureFreshSession({ reason: "test" })).accessToken,
    loadManagement: async () => management,
    logBrowserMode,
    now: Date.now,
    preferredPort: 0,
    ...changes,
  };
  const server = new BrowserServer(parts);
  const port = await server.start(join(PROJECT, "resources"));
  onTestFinished(() => server.stop());

  /** Not by `fetch`, which would resolve the path and choose the Host. */
  async function open(path: string, { body, from = "s1", ...options }: Ask = {}) {
    const { method = body === undefined ? "GET" : "POST" } = options;
    const key = from === "stranger" ? {} : { [BROWSER_KEY_HEADER]: server.keys.issue(from) };
    const headers = { ...key, ...options.headers };
    const asIs = body === undefined || typeof body === "string" || body instanceof Uint8Array;
    const outgoing = request({ host: "127.0.0.1", port, path, method, headers, agent: false });
    const [response] = await once(outgoing.end(asIs ? body : JSON.stringify(body)), "response");
    return response as IncomingMessage;
  }
  /** The status, and then the body. */
  async function ask(path: string, options?: Ask): Promise<string> {
    const response = await open(path, options);
    return `${response.statusCode} ${await text(response)}`.trim();
  }
  const logged = (part: string) => logBrowserMode.mock.calls.filter(([, message]) => message.includes(part));
  return { ...session, parts, shell, shellWeb, server, port, open, ask, logged };
}

export const refused = (status: number, error: string) => `${status} ${JSON.stringify({ error })}`;
export const DONE = '200 {"ok":true}';
