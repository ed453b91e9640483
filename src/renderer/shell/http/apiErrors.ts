/*
 * Gives failures of API calls one family of error classes, told apart by their kind field.
 * normalizeHttpError is the way in for foreign values: it passes members of the family through and
 * sorts the rest into cancelled, answered with a status, or network. AuthRefreshError uses it too,
 * so what made a refresh fail can be examined in the same way.
 */
import { getErrorMessageText } from "../getErrorMessageText.ts";

export type ApiErrorKind = "network" | "http" | "cancelled" | "auth-refresh" | "business";

/** Every failure that leaves an API client is one of these. */
export abstract class ApiClientError extends Error {
  abstract readonly kind: ApiErrorKind;
}

export class NetworkError extends ApiClientError {
  override readonly name = "NetworkError";
  readonly kind = "network";
  readonly code?: string;

  constructor(message: string, { code, cause }: { code?: string; cause?: unknown } = {}) {
    super(message, { cause });
    this.code = code;
  }
}

export interface FailedResponse {
  status: number;
  statusText?: string;
  data?: unknown;
  headers?: Record<string, string>;
}

/** Holds the answer only. The request may carry tokens, and errors end up in logs and reports. */
export class HttpError extends ApiClientError {
  override readonly name = "HttpError";
  readonly kind = "http";
  readonly status: number;
  readonly statusText?: string;
  readonly responseData?: unknown;
  readonly responseHeaders?: Record<string, string>;

  constructor(response: FailedResponse, { message, cause }: { message?: string; cause?: unknown } = {}) {
    // An empty message gives way as well, not just a missing one: a bare 404 reads "Request failed
    // with status code 404".
    super(message || `Request failed with status code ${response.status}`, { cause });
    this.status = response.status;
    this.statusText = response.statusText;
    this.responseData = response.data;
    this.responseHeaders = response.headers;
  }
}

export class CancelledError extends ApiClientError {
  override readonly name = "CancelledError";
  readonly kind = "cancelled";

  constructor(message?: string, options?: ErrorOptions) {
    super(message || "Request cancelled", options);
  }
}

export class AuthRefreshError extends ApiClientError {
  override readonly name = "AuthRefreshError";
  readonly kind = "auth-refresh";
  readonly refreshError: ApiClientError;

  constructor(cause: unknown) {
    super("Token refresh failed", { cause });
    // A plain Error("SESSION_EXPIRED") becomes a NetworkError with that message here, while cause
    // keeps the original.
    this.refreshError = normalizeHttpError(cause);
  }
}

/** A failure that a service tells in the body of a successful answer. */
export interface BusinessFailure {
  code?: string | number;
  message?: string;
  payload?: unknown;
}

export class BusinessError extends ApiClientError {
  override readonly name = "BusinessError";
  readonly kind = "business";
  readonly code?: string | number;
  readonly payload?: unknown;

  constructor(
    { code, message, payload }: BusinessFailure,
    readonly status: number,
  ) {
    super(message || "Business error");
    this.code = code;
    this.payload = payload;
  }
}

export const CANCELLATION_NAMES: unknown[] = ["AbortError", "CanceledError", "CancelledError"];

export function normalizeHttpError(cause: unknown): ApiClientError {
  if (cause instanceof ApiClientError) return cause;
  // Object() lets null, undefined and primitives be taken apart without a throw.
  const { name, code, status, statusText, response, __CANCEL__: isCancel } = Object(cause);
  const message = typeof cause === "object" ? getErrorMessageText(cause) : "";
  // Tested ahead of the status, so a cancelled request that also carries a response stays
  // cancelled.
  if (CANCELLATION_NAMES.includes(name) || isCancel === true) return new CancelledError(message, { cause });
  if (typeof response?.status === "number") {
    // Headers lowercases the names, and takes undefined as no headers.
    const headers = Object.fromEntries(new Headers(response.headers));
    const failed = {
      status: response.status,
      statusText: response.statusText ?? statusText,
      data: response.data,
      headers,
    };
    return new HttpError(failed, { message, cause });
  }
  // A status of 0 isn't an HTTP answer and falls through to the network error.
  if (typeof status === "number" && status >= 100) return new HttpError({ status, statusText }, { message, cause });
  // A DOMException's code is a number, so a browser timeout gets "TIMEOUT" by its name; a code
  // that is a string is kept.
  const fallbackCode = name === "TimeoutError" ? "TIMEOUT" : undefined;
  return new NetworkError(message || "Unknown network error", {
    code: typeof code === "string" ? code : fallbackCode,
    cause,
  });
}
