/*
 * Performs a single HTTP exchange through fetch: it resolves the address, adds the query, encodes
 * the body, and reads the answer as JSON or text. An HTTP status, even 500, is returned and not
 * thrown, so judging it is up to the caller. Failures to connect, to read or to parse end in one
 * catch, which throws a timeout error or a normalized one.
 */
import { NetworkError, normalizeHttpError } from "./apiErrors.ts";

type QueryValue = string | number | boolean | null | undefined;
type QueryEntry = QueryValue | readonly QueryValue[];
export type Query = string | URLSearchParams | [string, QueryEntry][] | Record<string, QueryEntry>;

type FetchOptions = Pick<
  RequestInit,
  "headers" | "signal" | "credentials" | "integrity" | "keepalive" | "mode" | "redirect" | "referrer" | "referrerPolicy"
>;

export interface ApiRequestConfig extends FetchOptions {
  url?: string;
  method?: string;
  /** Texts, files, forms and bytes go as they are; anything else as JSON. */
  data?: unknown;
  params?: Query;
  searchParams?: Query;
  timeoutMs?: number;
  /** Sends no token, and doesn't wait for a running refresh. */
  skipAuthToken?: boolean;
  skipAuthRefresh?: boolean;
}

export interface ApiResponse {
  /** Without the token that the transport added. */
  config: ApiRequestConfig;
  data: unknown;
  headers: Record<string, string>;
  status: number;
  statusText: string;
  url: string;
}

export const DEFAULT_REQUEST_TIMEOUT_MS = 10_000;

/** One exchange with a server. Any status is an answer; the time limit covers the body too. */
export async function sendRequest(baseUrl: string, config: ApiRequestConfig, headers: Headers): Promise<ApiResponse> {
  const { credentials, integrity, keepalive, mode, redirect, referrer, referrerPolicy } = config;
  // Only these options are handed to fetch as given; method, headers, body and signal are worked
  // out here.
  const passed = { credentials, integrity, keepalive, mode, redirect, referrer, referrerPolicy };
  const method = config.method?.toUpperCase() ?? "GET";
  const timeLimit = new AbortController();
  const timer = setTimeout(() => timeLimit.abort(), config.timeoutMs ?? DEFAULT_REQUEST_TIMEOUT_MS);
  try {
    const url = withQuery(resolveRequestUrl(baseUrl, config.url), config.searchParams ?? config.params);
    // fetch rejects a GET or HEAD that has a body, so their data is dropped. For other methods
    // this must run before fetch, because `encodeBody` may add a content type to the same
    // `headers` object.
    const body = method === "GET" || method === "HEAD" ? undefined : encodeBody(config.data, headers);
    const signal = config.signal ? AbortSignal.any([config.signal, timeLimit.signal]) : timeLimit.signal;
    const response = await fetch(url, { ...passed, method, headers, body, signal });
    const { status, statusText } = response;
    const data = await readBody(response);
    return {
      config,
      data,
      headers: Object.fromEntries(response.headers),
      status,
      statusText,
      url: response.url || url,
    };
  } catch (cause) {
    // Asked first, because an abort by the time limit would otherwise look like one by the
    // caller's own signal, which goes on to `normalizeHttpError`.
    if (timeLimit.signal.aborted) throw new NetworkError("Request timed out", { code: "TIMEOUT" });
    throw normalizeHttpError(cause);
  } finally {
    // Runs after the body has been read, not just the headers, which is why a slow body can still
    // time out.
    clearTimeout(timer);
  }
}

/** A full address ignores the base. */
export function resolveRequestUrl(baseUrl: string, url = ""): string {
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(url)) return url;
  const base = baseUrl.replace(/\/+$/, "");
  // Exactly one slash joins the parts: "/v1/" and "/users" give "/v1/users".
  return url ? `${base}/${url.replace(/^\/+/, "")}` : base;
}

function withQuery(url: string, query: Query | undefined): string {
  if (query === undefined) return url;
  // URL throws on a relative address, so a request with a query needs an absolute base or url.
  // Pairs are appended, so a query already in the address stays.
  const address = new URL(url);
  for (const [key, value] of queryPairs(query)) address.searchParams.append(key, value);
  return address.href;
}

function queryPairs(query: Query): Iterable<readonly [string, string]> {
  if (typeof query === "string" || query instanceof URLSearchParams) return new URLSearchParams(query);
  // Lists repeat their key and undefined is left out, but null is sent as text: { id: [1, 2], q:
  // undefined, x: null } gives id=1, id=2 and x=null.
  return (Array.isArray(query) ? query : Object.entries(query)).flatMap(([key, entry]) =>
    [entry].flat().flatMap((value) => (value === undefined ? [] : [[key, String(value)] as const])),
  );
}

function encodeBody(data: unknown, headers: Headers): BodyInit | undefined {
  if (data === null || data === undefined) return undefined;
  // A string is sent without JSON quotes. No content type is set for ready bodies, so fetch can
  // choose it, including the boundary that a form needs.
  if (isReadyBody(data)) return data;
  if (!headers.has("content-type")) headers.set("content-type", "application/json");
  return JSON.stringify(data);
}

function isReadyBody(data: unknown): data is BodyInit {
  const readyKinds = [Blob, FormData, URLSearchParams, ArrayBuffer];
  return typeof data === "string" || ArrayBuffer.isView(data) || readyKinds.some((kind) => data instanceof kind);
}

async function readBody(response: Response): Promise<unknown> {
  const text = await response.text();
  // An empty body, as with status 204, must return before JSON.parse, which throws on empty text.
  if (text === "") return undefined;
  return /application\/json|\+json/.test(response.headers.get("content-type") ?? "") ? JSON.parse(text) : text;
}
