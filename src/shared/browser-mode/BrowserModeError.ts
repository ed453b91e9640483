export type BrowserLaunchErrorCode =
  | "ENV_CONFIG_FETCH_FAILED"
  | "PERMISSION_DENIED"
  | "PROXY_DEVICE_EXPIRED"
  | "SESSION_LIMIT_EXCEEDED"
  | "PROXY_START_FAILED"
  | "KERNEL_NOT_READY"
  | "BROWSER_LAUNCH_FAILED";

/** Why a browser didn't start. */
export class BrowserModeError extends Error {
  override readonly name = "BrowserModeError";

  constructor(
    readonly errorCode: BrowserLaunchErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** The code of whatever was thrown, if it has one that is fit for a log. */
export function browserModeErrorCode(error: unknown): string | undefined {
  if (error instanceof BrowserModeError) return error.errorCode;
  const code = error instanceof Error && "code" in error ? error.code : undefined;
  return typeof code === "string" && /^[A-Z][A-Z0-9_]{0,63}$/.test(code) ? code : undefined;
}
