export type CdpErrorCode =
  | "CDP_COMMAND_TIMEOUT"
  | "CDP_CONNECTION_CLOSED"
  | "CDP_MESSAGE_TOO_LONG"
  | "CDP_TARGET_CLOSED"
  | "NAVIGATE_FAILED"
  | "EVALUATE_FAILED"
  | "TOOL_PARAM_INVALID"
  | "FILE_NEEDED";

/** The code is a number, or absent, when the browser itself refused a command. */
export class CdpError extends Error {
  override readonly name = "CdpError";

  constructor(
    readonly code: CdpErrorCode | number | undefined,
    message: string,
  ) {
    super(message);
  }
}

const TARGET_GONE =
  /no target with given id|target closed|session (with given id )?not found|cannot find context with specified id|inspected target navigated or closed/i;

export function isCdpConnectionClosed(error: unknown): boolean {
  return error instanceof Error && "code" in error && error.code === "CDP_CONNECTION_CLOSED";
}

/** Tells the expected loss of a page or of the browser from a failure worth logging. */
export function isCdpTargetGoneError(error: unknown): boolean {
  return isCdpConnectionClosed(error) || (error instanceof Error && TARGET_GONE.test(error.message));
}
