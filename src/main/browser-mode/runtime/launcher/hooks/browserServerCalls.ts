import { BROWSER_KEY_HEADER } from "@korvane/protocol";
import type { InterceptedResponse, PausedRequest } from "../../devtools/pages/handling/interceptors.ts";

export interface BrowserServerAccess {
  port: number;
  key: string;
}

/** A page waits meanwhile. Longer than the server's own calls to the cloud may take. */
const ANSWER_TIMEOUT_MS = 60_000;
const FORWARDED_HEADERS = ["content-type", "cookie", "referer"];
const SELF_CHECK_START = /^\/v1\/browser-envs\/.*\/self-check\/start$/;

/** Has the browser server answer a call that the security check has addressed to the shell web host. */
export async function forwardShellApiRequest(request: PausedRequest, server: BrowserServerAccess, storeId: string) {
  const url = new URL(request.url);
  // A store's address may have been copied into another browser, which is then told that it has no store.
  if (url.pathname === "/api/browser-runtime/context") url.searchParams.set("storeId", storeId);
  const { method, postData } = request;
  const headers = new Headers(
    Object.entries(request.headers).filter(([name]) => FORWARDED_HEADERS.includes(name.toLowerCase())),
  );
  const needsJson = SELF_CHECK_START.test(url.pathname) && headers.get("content-type")?.includes("application/json");
  const body = ["GET", "HEAD"].includes(method) ? undefined : postData || (needsJson ? "{}" : undefined);
  const response = await call(server, url.pathname + url.search, { method, headers, body });
  return asIntercepted(response, "application/json; charset=utf-8");
}

export async function fetchBlockedPage(server: BrowserServerAccess, url: string): Promise<InterceptedResponse> {
  return asIntercepted(await call(server, `/blocked.html?${new URLSearchParams({ url })}`), "text/html; charset=utf-8");
}

/** Only a plain no refuses. The server itself says no when it can't ask the cloud. */
export async function isNavigationRefused(server: BrowserServerAccess, storeId: string, url: string): Promise<boolean> {
  const response = await call(server, `/navigation-policy?${new URLSearchParams({ storeId, url })}`);
  const text = await response.text();
  return response.ok && JSON.parse(text)?.allowed === false;
}

function call({ port, key }: BrowserServerAccess, path: string, init?: RequestInit): Promise<Response> {
  const headers = new Headers(init?.headers);
  headers.set(BROWSER_KEY_HEADER, key);
  return fetch(`http://127.0.0.1:${port}${path}`, { ...init, headers, signal: AbortSignal.timeout(ANSWER_TIMEOUT_MS) });
}

async function asIntercepted(response: Response, defaultType: string): Promise<InterceptedResponse> {
  const headers = { "content-type": response.headers.get("content-type") ?? defaultType };
  return { status: response.status, headers, body: new Uint8Array(await response.arrayBuffer()) };
}
