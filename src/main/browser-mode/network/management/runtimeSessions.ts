import { errorMessage } from "#shared/errorMessage.ts";
import { asRecord, firstNumber, firstText } from "#shared/looseRecords.ts";
import { type BrowserManagementClient, endpoint, requestBrowserManagement } from "./BrowserManagementClient.ts";
import { BrowserManagementError, backendErrorMessage, refusalOf } from "./managementErrors.ts";

/** The service's record of one running browser. An environment allows only so many at a time. */
export interface RuntimeSession {
  sessionId: string;
  shopId: string;
  envId: string;
}

export type HeartbeatResult = { valid: true } | { valid: false; reason: string };

export interface RuntimeAccessEvent {
  runtimeSessionId: string;
  shopId: string;
  envId: string;
  /** ISO 8601; now when left out. */
  startedAt?: string;
  endedAt?: string;
}

const LIMIT_CODES = ["SESSION_LIMIT_EXCEEDED", "CONCURRENCY_LIMIT_EXCEEDED"];

export async function createRuntimeSession(
  client: BrowserManagementClient,
  storeId: string,
  envId: string,
): Promise<RuntimeSession> {
  const response = await requestBrowserManagement(client, endpoint`shops/${storeId}/runtime-sessions`, {
    method: "POST",
    body: { envId },
    logName: "runtime-sessions:create",
  });
  const { ok, status, body } = response;
  if (!ok) {
    const isFull = status === 409 || LIMIT_CODES.includes(firstText(body, "code", "error") ?? "");
    if (isFull) throw new BrowserManagementError("SESSION_LIMIT_EXCEEDED", formatSessionLimitMessage(body), { status });
    throw refusalOf(response, "create runtime session");
  }
  const sessionId = firstText(body, "sessionId");
  if (!sessionId) throw new BrowserManagementError("ENV_CONFIG_FETCH_FAILED", "runtime-sessions 响应缺少 sessionId");
  return { sessionId, shopId: firstText(body, "shopId") ?? storeId, envId: firstText(body, "envId") ?? envId };
}

/** The body decides, whatever the status. */
export async function heartbeatRuntimeSession(
  client: BrowserManagementClient,
  storeId: string,
  sessionId: string,
): Promise<HeartbeatResult> {
  const { ok, status, body } = await requestBrowserManagement(
    client,
    endpoint`shops/${storeId}/runtime-sessions/${sessionId}/heartbeat`,
    { method: "POST", logName: "runtime-sessions:heartbeat" },
  );
  if (asRecord(body).valid !== true) {
    const reason = firstText(body, "reason") ?? (status === 409 ? "SESSION_LIMIT_EXCEEDED" : "UNKNOWN");
    return { valid: false, reason };
  }
  if (!ok) client.logBrowserMode("warn", `[browser-management] runtime-sessions:heartbeat failed: ${status}`);
  return { valid: true };
}

/** Fails while the service is out of order. What it refuses is over. */
export async function releaseRuntimeSession(
  client: BrowserManagementClient,
  storeId: string,
  sessionId: string,
): Promise<void> {
  const path = endpoint`shops/${storeId}/runtime-sessions/${sessionId}`;
  const response = await requestBrowserManagement(client, path, {
    method: "DELETE",
    logName: "runtime-sessions:release",
  });
  const { ok, status } = response;
  if (ok || status === 404) return;
  client.logBrowserMode("warn", `[browser-management] runtime-sessions:release failed: ${status}`);
  if (status >= 500) throw refusalOf(response, "release runtime session");
}

/** Never fails. */
export async function logRuntimeAccessEvent(
  client: BrowserManagementClient,
  eventType: "launch" | "close",
  event: RuntimeAccessEvent,
): Promise<void> {
  const now = new Date(client.now()).toISOString();
  const { runtimeSessionId, shopId, envId, startedAt = now, endedAt = now } = event;
  const warn = (why: object) => {
    const details = { type: eventType, shopId, runtimeSessionId, ...why };
    client.logBrowserMode("warn", "[runtime-log] failed to log access event", details);
  };
  try {
    const { ok, status } = await client.requestJson(endpoint`runtime/access-events`, {
      method: "POST",
      body: { runtimeSessionId, eventType, shopId, envId, startedAt, endedAt },
      logName: `runtime-access:${eventType}`,
    });
    if (!ok) warn({ status });
  } catch (error) {
    warn({ error: errorMessage(error) });
  }
}

function formatSessionLimitMessage(body: unknown): string {
  const [current, limit] = ["current", "limit"].map((key) => firstNumber(asRecord(body).details, key));
  if (current === undefined || limit === undefined) {
    return backendErrorMessage(body, "当前使用人数已达上限，请等待其他成员关闭后再启动");
  }
  return `当前使用人数已达上限（${current}/${limit}），请等待其他成员关闭后再启动`;
}
