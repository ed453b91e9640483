import { firstText } from "#shared/looseRecords.ts";

export type BrowserManagementErrorCode =
  "ENV_CONFIG_FETCH_FAILED" | "PERMISSION_DENIED" | "PROXY_DEVICE_EXPIRED" | "SESSION_LIMIT_EXCEEDED";

/** The message is for the user. Only an error status of the service sets `status`. */
export class BrowserManagementError extends Error {
  override readonly name = "BrowserManagementError";
  readonly status?: number;

  constructor(
    readonly code: BrowserManagementErrorCode,
    message: string,
    options: ErrorOptions & { status?: number } = {},
  ) {
    super(message, options);
    this.status = options.status;
  }
}

/** No answer came, or no whole one. */
export class BrowserManagementRequestError extends Error {
  override readonly name = "BrowserManagementRequestError";

  constructor(
    readonly method: string,
    /** Without its ids. */
    readonly requestPath: string,
    readonly diagnosticMessage: string,
    cause: unknown,
  ) {
    super(`${method} ${requestPath} failed (${diagnosticMessage})`, { cause });
  }
}

export function backendErrorMessage(body: unknown, fallback: string): string {
  return firstText(body, "message", "error") ?? fallback;
}

/** For an error status: in the service's own words, else "<what> failed: <status>". */
export function refusalOf(
  { status, body }: { status: number; body: unknown },
  what: string,
  code: BrowserManagementErrorCode = "ENV_CONFIG_FETCH_FAILED",
): BrowserManagementError {
  return new BrowserManagementError(code, backendErrorMessage(body, `${what} failed: ${status}`), { status });
}
