/** The platform lacks something; the message says what, and how to get it. */
export class ShellUnavailableError extends Error {
  override readonly name = "ShellUnavailableError";
  readonly code = "SHELL_UNAVAILABLE";

  constructor(
    readonly feature: string,
    message: string,
  ) {
    super(message);
  }
}
