import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { errorMessage } from "#shared/errorMessage.ts";

const PORT_FILE = "DevToolsActivePort";
const ATTEMPTS = 200;
const PAUSE_MS = 100;
const REQUEST_TIMEOUT_MS = 2000;

export class CdpUnavailableError extends Error {
  override readonly name = "CdpUnavailableError";
  readonly code = "CDP_UNAVAILABLE";

  constructor(reason: unknown) {
    super(`native browser CDP unavailable: ${errorMessage(reason)}`);
  }
}

/** A browser leaves the file behind, and the port in it may be another browser's by now. */
export function forgetCdpEndpoint(profileDir: string): Promise<void> {
  return rm(join(profileDir, PORT_FILE), { force: true });
}

/** The DevTools address of the browser that runs on the profile. Gives up at once when `gone` aborts. */
export async function waitForNativeCdpEndpoint(profileDir: string, gone: AbortSignal): Promise<string> {
  for (let attempt = 1; !gone.aborted; attempt++) {
    try {
      return await readCdpEndpoint(profileDir);
    } catch (error) {
      if (attempt === ATTEMPTS) throw new CdpUnavailableError(error);
      await delay(PAUSE_MS);
    }
  }
  throw new CdpUnavailableError(gone.reason);
}

/** Known before we have connected. Nothing while the browser doesn't listen yet. */
export async function readDebuggingPort(profileDir: string): Promise<string | undefined> {
  const text = await readFile(join(profileDir, PORT_FILE), "utf8").catch(() => "");
  return /^\d+/.exec(text)?.[0];
}

async function readCdpEndpoint(profileDir: string): Promise<string> {
  const [portLine = "", pathLine = ""] = (await readFile(join(profileDir, PORT_FILE), "utf8")).split("\n");
  const port = Number.parseInt(portLine, 10);
  if (!(port > 0 && port <= 65535)) throw new Error("invalid CDP port");
  const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  const response = await fetch(`http://127.0.0.1:${port}/json/version`, { signal });
  const text = await response.text();
  if (!response.ok) throw new Error(`CDP version endpoint returned ${response.status}`);
  const endpoint: unknown = JSON.parse(text)?.webSocketDebuggerUrl;
  if (typeof endpoint !== "string" || !endpoint) throw new Error("CDP websocket endpoint missing");
  if (!endpoint.endsWith(pathLine.trim())) throw new Error("CDP endpoint belongs to another browser");
  return endpoint;
}
