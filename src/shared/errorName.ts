/** The kind of whatever was thrown, for a log line that must not hold its message. */
export function errorName(error: unknown): string {
  return error instanceof Error ? error.name : "UnknownError";
}
