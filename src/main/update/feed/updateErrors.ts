import { systemErrorCode } from "@korvane/files";
import { errorMessage } from "#shared/errorMessage.ts";
import type { Logger } from "#shared/logging/Logger.ts";

export type UpdateErrorCategory = "signature" | "server" | "network" | "unknown";

/** A failure of the feed client. Its code decides what the user is told. */
export class UpdateFeedError extends Error {
  override readonly name = "UpdateFeedError";

  constructor(
    readonly code: string,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

const CHECKSUM_MISMATCH = "ERR_CHECKSUM_MISMATCH";
const TIMED_OUT = "ERR_CONNECTION_TIMED_OUT";
const NETWORK_CODES: Record<string, string> = {
  ENOTFOUND: "ERR_NAME_NOT_RESOLVED",
  EAI_AGAIN: "ERR_NAME_NOT_RESOLVED",
  ENETDOWN: "ERR_INTERNET_DISCONNECTED",
  ENETUNREACH: "ERR_INTERNET_DISCONNECTED",
  EHOSTUNREACH: "ERR_ADDRESS_UNREACHABLE",
  ECONNREFUSED: "ERR_CONNECTION_REFUSED",
  ECONNRESET: "ERR_CONNECTION_RESET",
  EPIPE: "ERR_CONNECTION_CLOSED",
  ETIMEDOUT: TIMED_OUT,
  UND_ERR_CONNECT_TIMEOUT: TIMED_OUT,
  UND_ERR_HEADERS_TIMEOUT: TIMED_OUT,
  UND_ERR_BODY_TIMEOUT: TIMED_OUT,
  UND_ERR_SOCKET: "ERR_CONNECTION_CLOSED",
};
const NETWORK_FAILURES = new Set(Object.values(NETWORK_CODES));

export function checksumMismatch(what: string): UpdateFeedError {
  return new UpdateFeedError(CHECKSUM_MISMATCH, `The downloaded update doesn't fit the feed's ${what}`);
}

export function httpFailure(status: number): UpdateFeedError {
  return new UpdateFeedError(`HTTP_ERROR_${status}`, `The update service answered with HTTP ${status}`);
}

/** What `fetch` throws says "fetch failed", and names the reason only in its causes. */
export function toFeedError(error: unknown): unknown {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    // Our own time limit has a name instead of a code.
    const code = cause.name === "TimeoutError" ? TIMED_OUT : NETWORK_CODES[systemErrorCode(cause) ?? ""];
    if (code) return new UpdateFeedError(code, `The update service can't be reached: ${code}`, { cause: error });
  }
  return error;
}

export function categorizeUpdateError(error: unknown): UpdateErrorCategory {
  const code = systemErrorCode(error) ?? "";
  if (code === CHECKSUM_MISMATCH) return "signature";
  if (/^HTTP_ERROR_5\d\d$/.test(code)) return "server";
  return NETWORK_FAILURES.has(code) ? "network" : "unknown";
}

/** A network that fails for a moment is no error of ours. */
export function logUpdaterFailure(log: Logger, what: string, error: unknown): void {
  const level = categorizeUpdateError(error) === "network" ? "warn" : "error";
  log[level](`[updater] ${what}:`, errorMessage(error));
}
