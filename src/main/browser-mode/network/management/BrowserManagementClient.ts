import { errorMessage } from "#shared/errorMessage.ts";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import type { MainNetworkLog } from "../request-log/MainNetworkLog.ts";
import { classifyRequestFailure, describeRequestFailure } from "../request-log/requestFailures.ts";
import { BrowserManagementError, BrowserManagementRequestError } from "./managementErrors.ts";
import { buildBrowserManagementHeaders } from "./serviceHeaders.ts";

export interface BrowserManagementClientOptions {
  baseUrl: string;
  fetchImpl: typeof fetch;
  /** One that is good for the call: the service answers an expired token like a right that was taken away. */
  getAccessToken(forceRefresh?: boolean): Promise<string | null> | string | null;
  getCompanyId(): string | null;
  /** 0 waits as long as the transport does. */
  timeoutMs: number;
  mainNetworkLog: MainNetworkLog;
  logBrowserMode: LogBrowserMode;
  now(): number;
  /** With each answer: what the service's clock says. */
  noteTime(time: number): void;
}

export interface BrowserManagementRequestOptions {
  method?: "GET" | "POST" | "PUT" | "DELETE";
  body?: unknown;
  auth?: boolean;
  logName?: string;
}

export interface BrowserManagementResponse {
  ok: boolean;
  status: number;
  /** The JSON value, else the text; null when there is none. */
  body: unknown;
}

export interface BrowserManagementClient extends BrowserManagementClientOptions {
  /** Every status is an answer. Fails only when the service gave none, with a `BrowserManagementRequestError`. */
  requestJson(path: string, options?: BrowserManagementRequestOptions): Promise<BrowserManagementResponse>;
}

export function createBrowserManagementClient(client: BrowserManagementClientOptions): BrowserManagementClient {
  return {
    ...client,
    async requestJson(path, options = {}) {
      const answer = await requestJson(client, path, options);
      // The token has ended, whatever our clock says: one that stood still while the computer slept may be behind.
      return answer.status === 401 && options.auth !== false ? requestJson(client, path, options, true) : answer;
    },
  };
}

/** Like `requestJson`, but a failure of the transport becomes an error for the user. */
export async function requestBrowserManagement(
  client: BrowserManagementClient,
  path: string,
  options: BrowserManagementRequestOptions & { logName: string },
): Promise<BrowserManagementResponse> {
  try {
    return await client.requestJson(path, options);
  } catch (cause) {
    const reason =
      cause instanceof BrowserManagementRequestError
        ? `${cause.method} ${cause.requestPath}，${cause.diagnosticMessage}`
        : errorMessage(cause);
    throw new BrowserManagementError("ENV_CONFIG_FETCH_FAILED", `${options.logName} 请求失败：${reason}`, { cause });
  }
}

/** The path of an endpoint, its ids encoded: endpoint`shops/${storeId}/access-check`. */
export function endpoint(pieces: TemplateStringsArray, ...ids: string[]): string {
  return `/v1/browser-management/${String.raw(pieces, ...ids.map(encodeURIComponent))}`;
}

/** Runs a request with a signal that aborts it once its time is over. */
export async function withRequestTimeout<Result>(
  name: string,
  timeoutMs: number,
  request: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const controller = new AbortController();
  const abort = () => controller.abort(new Error(`${name} request timed out after ${timeoutMs}ms`));
  const timer = timeoutMs > 0 ? setTimeout(abort, timeoutMs) : undefined;
  try {
    return await request(controller.signal);
  } finally {
    clearTimeout(timer);
  }
}

function requestJson(
  client: BrowserManagementClientOptions,
  path: string,
  { method = "GET", body: value, auth = true, logName = "" }: BrowserManagementRequestOptions,
  forceRefresh = false,
): Promise<BrowserManagementResponse> {
  const { mainNetworkLog, logBrowserMode, fetchImpl, now, noteTime } = client;
  const url = `${client.baseUrl}/${path.replace(/^\//, "")}`;
  const companyId = client.getCompanyId();

  return withRequestTimeout("browser-management", client.timeoutMs, async (signal) => {
    const body = value === undefined ? undefined : JSON.stringify(value);
    const requestSize = Buffer.byteLength(body ?? "");
    // A token that can't be renewed fails the call like a lost connection; sent without, it would be refused for good.
    const [token] = await Promise.allSettled([
      auth ? raceWithSignal(client.getAccessToken(forceRefresh), signal) : null,
    ]);
    const accessToken = token.status === "fulfilled" ? token.value : null;
    const headers = buildBrowserManagementHeaders({ accessToken, companyId, hasBody: body !== undefined });
    const entry = mainNetworkLog.start({ method, url, initiator: logName, requestHeaders: headers, requestSize });
    const details = () => ({
      requestId: entry.id,
      operation: entry.initiator,
      method,
      durationMs: now() - entry.startedAt,
      requestSizeBytes: requestSize,
    });

    try {
      if (token.status === "rejected") throw token.reason;
      const response = await fetchImpl(url, { method, headers, body, signal });
      const text = await response.text();
      const { ok, status } = response;
      // It comes from a gateway, as while the service is updated, and says nothing of anybody's rights.
      const isWebPage = /^text\/html/i.test(response.headers.get("content-type") ?? "");
      if (isWebPage) throw Object.assign(new Error("The service didn't answer"), { code: `HTTP_${status}` });
      const size = Buffer.byteLength(text);
      mainNetworkLog.complete(entry.id, { status, size, responseHeaders: Object.fromEntries(response.headers) });
      logBrowserMode(ok ? "log" : "warn", "[browser-management] request completed", {
        ...details(),
        statusCode: status,
        responseSizeBytes: size,
        outcome: ok ? "success" : "http_error",
      });
      noteTime(Date.parse(response.headers.get("date") ?? "") || now());
      return { ok, status, body: parseBody(text) };
    } catch (error) {
      const failure = classifyRequestFailure(error, signal.aborted);
      mainNetworkLog.fail(entry.id, failure);
      const outcome = failure.timedOut ? "timeout" : "network_error";
      logBrowserMode("warn", "[browser-management] request failed", { ...details(), outcome, ...failure });
      const requestPath = entry.path || "/browser-management";
      throw new BrowserManagementRequestError(method, requestPath, describeRequestFailure(failure), error);
    }
  });
}

function parseBody(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text || null;
  }
}
