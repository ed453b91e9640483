// For the worker and the extension's own pages: a content script's requests bear its page's origin, and are refused.
// The manifest must never cover 127.0.0.1, or the browser leaves out the Origin by which the server knows us.
import { getRuntime } from "./getRuntime.ts";

export class ServerRefusal extends Error {
  constructor(
    path: string,
    readonly status: number,
    readonly reason?: string,
  ) {
    super(`${path} answered ${status}`);
  }
}

/** With this browser's store id in the query. */
export async function serverUrl(path: string, query: Record<string, string> = {}): Promise<string> {
  const { storeId } = await getRuntime();
  return `${await serverOrigin()}${path}?${new URLSearchParams({ storeId, ...query })}`;
}

export async function askServer<Answer>(path: string, query?: Record<string, string>, init?: RequestInit) {
  return answerOf<Answer>(path, await fetch(await serverUrl(path, query), init));
}

/** Posts the fields, and this browser's store id with them. */
export async function tellServer<Answer>(path: string, fields: object = {}): Promise<Answer> {
  const { storeId } = await getRuntime();
  const request = { method: "POST", body: JSON.stringify({ storeId, ...fields }) };
  return answerOf(path, await fetch((await serverOrigin()) + path, request));
}

/** The application's language; the browser's own is the store's. That one serves while the agent isn't up. */
export async function askLanguage(): Promise<"en" | "zh-CN"> {
  try {
    const response = await fetch(`${await serverOrigin()}/chat-config`);
    return (await answerOf<{ uiLocale: "en" | "zh-CN" }>("/chat-config", response)).uiLocale;
  } catch {
    return navigator.language.startsWith("zh") ? "zh-CN" : "en";
  }
}

async function serverOrigin(): Promise<string> {
  return `http://127.0.0.1:${(await getRuntime()).browserServerPort}`;
}

async function answerOf<Answer>(path: string, response: Response): Promise<Answer> {
  if (response.ok) return response.json();
  const refusal = await response.json().catch(() => undefined);
  throw new ServerRefusal(path, response.status, refusal?.error);
}
