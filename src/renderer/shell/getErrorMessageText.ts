/** The text that a failure brings with it, or "" when it has none to show. */
export function getErrorMessageText(failure: unknown): string {
  const message: unknown = typeof failure === "string" ? failure : Object(failure).message;
  return typeof message === "string" ? message : "";
}
