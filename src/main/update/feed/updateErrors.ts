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
const SIGNATURE_CODES = ["ERR_UPDATER_INVALID_SIGNATURE", CHECKSUM_MISMATCH];

const NETWORK_CODES: Record<string, string> = {
  ENOTFOUND: "ERR_NAME_NOT_RESOLVED",
  EAI_AGAIN: "ERR_NAME_NOT_RESOLVED",
  ENETDOWN: "ERR_INTERNET_DISCONNECTED",
  ENETUNREACH: "ERR_INTERNET_DISCONNECTED",
  EHOSTUNREACH: "ERR_ADDRESS_UNREACHABLE",
  ECONNREFUSED: "ERR_CONNECTION_REFUSED",
  ECONNRESET: "ERR_CONNECTION_RESET",
  EPIPE: "ERR_CONNECTION_CLOSED",
  ETIMEDOUT: "ERR_CONNECTION_TIMED_OUT",
  UND_ERR_CONNECT_TIMEOUT: "ERR_CONNECTION_TIMED_OUT",
  UND_ERR_HEADERS_TIMEOUT: "ERR_CONNECTION_TIMED_OUT",
  UND_ERR_BODY_TIMEOUT: "ERR_CONNECTION_TIMED_OUT",
  UND_ERR_SOCKET: "ERR_CONNECTION_CLOSED",
};
const NETWORK_PATTERNS = [
  ...new Set(Object.values(NETWORK_CODES)),
  "ERR_NETWORK_CHANGED",
  "ERR_PROXY_CONNECTION_FAILED",
];
const WHOLE_DOWNLOAD_NEEDED = /cannot download differentially, fallback to full download/i;

export function checksumMismatch(what: string): UpdateFeedError {
  return new UpdateFeedError(CHECKSUM_MISMATCH, `The downloaded update doesn't fit the feed's ${what}`);
}

export function httpFailure(status: number): UpdateFeedError {
  return new UpdateFeedError(`HTTP_ERROR_${status}`, `The update service answered with HTTP ${status}`);
}

/** What `fetch` throws says "fetch failed", and names the reason only in its causes. */
export function toFeedError(error: unknown): unknown {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    const code = NETWORK_CODES[systemErrorCode(cause) ?? ""];
    if (code) return new UpdateFeedError(code, `The update service can't be reached: ${code}`, { cause: error });
  }
  return error;
}

export function isTransientNetworkError(message: string): boolean {
  return WHOLE_DOWNLOAD_NEEDED.test(message) || NETWORK_PATTERNS.some((pattern) => message.includes(pattern));
}

export function categorizeUpdateError(error: unknown): UpdateErrorCategory {
  const code = systemErrorCode(error) ?? "";
  if (SIGNATURE_CODES.includes(code)) return "signature";
  if (/^HTTP_ERROR_5\d\d$/.test(code)) return "server";
  return isTransientNetworkError(errorMessage(error)) ? "network" : "unknown";
}

/** A network that fails for a moment is no error of ours. */
export function logUpdaterFailure(log: Logger, what: string, error: unknown): void {
  const message = errorMessage(error);
  log[isTransientNetworkError(message) ? "warn" : "error"](`[updater] ${what}:`, message);
}
