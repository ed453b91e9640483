// For the worker and the extension's own pages: nothing else has the browser's key.
// The manifest must never cover 127.0.0.1, or the browser leaves out the Origin, which a request for the chat needs.
import { BROWSER_KEY_HEADER, type RuntimeStateEvent, type StoreAgentUiState } from "@korvane/protocol";
import { getRuntime } from "./getRuntime.ts";

const FOLLOW_AGAIN_MS = 3000;

export class ServerRefusal extends Error {
  constructor(
    path: string,
    readonly status: number,
    readonly reason?: string,
  ) {
    super(`${path} answered ${status}`);
  }
}

export async function requestServer(target: string, init?: RequestInit): Promise<Response> {
  const { browserServerPort, browserServerKey } = await getRuntime();
  const headers = { ...init?.headers, [BROWSER_KEY_HEADER]: browserServerKey };
  return fetch(`http://127.0.0.1:${browserServerPort}${target}`, { ...init, headers, cache: "no-store" });
}

/** With this browser's store id in the query. */
export async function askServer<Answer>(path: string, query?: Record<string, string>, init?: RequestInit) {
  return answerOf<Answer>(path, await requestServer(await aboutThisBrowser(path, query), init));
}

/** Posts the fields, and this browser's store id with them. */
export async function tellServer<Answer>(path: string, fields: object = {}): Promise<Answer> {
  const { storeId } = await getRuntime();
  const request = { method: "POST", body: JSON.stringify({ storeId, ...fields }) };
  return answerOf(path, await requestServer(path, request));
}

/** The application's language; the browser's own is the store's. That one serves while the agent isn't up. */
export async function askLanguage(): Promise<"en" | "zh-CN"> {
  try {
    const response = await requestServer("/chat-config");
    return (await answerOf<{ uiLocale: "en" | "zh-CN" }>("/chat-config", response)).uiLocale;
  } catch {
    return navigator.language.startsWith("zh") ? "zh-CN" : "en";
  }
}

/** Tells this browser's state and each change of it, and null while the application has none or can't be reached. */
export async function followState(show: (state: StoreAgentUiState | null) => void): Promise<never> {
  for (;;) {
    // An `EventSource` couldn't send the key.
    await readStates(show).catch(console.warn);
    show(null);
    await new Promise((resolve) => setTimeout(resolve, FOLLOW_AGAIN_MS));
  }
}

async function readStates(show: (state: StoreAgentUiState | null) => void): Promise<void> {
  const { ok, body } = await requestServer(await aboutThisBrowser("/state/stream"));
  if (!ok || !body) return;
  let unread = "";
  for await (const text of body.pipeThrough(new TextDecoderStream())) {
    const frames = (unread + text).split("\n\n");
    unread = frames.pop() ?? "";
    for (const frame of frames) {
      // Others only keep the connection alive.
      if (frame.startsWith("data: ")) show((JSON.parse(frame.slice(6)) as RuntimeStateEvent).state);
    }
  }
}

async function aboutThisBrowser(path: string, query: Record<string, string> = {}): Promise<string> {
  const { storeId } = await getRuntime();
  return `${path}?${new URLSearchParams({ storeId, ...query })}`;
}

async function answerOf<Answer>(path: string, response: Response): Promise<Answer> {
  if (response.ok) return response.json();
  const refusal = await response.json().catch(() => undefined);
  throw new ServerRefusal(path, response.status, refusal?.error);
}
