const PASSING_FAILURES: unknown[] = ["AGENT_NOT_READY", "AGENT_EXIT", "TIMEOUT"];

/** The agent wasn't ready, has restarted or was slow: asking again may help. */
export function isRetryableAgentError(error: unknown): boolean {
  return typeof error === "object" && error !== null && PASSING_FAILURES.includes(Reflect.get(error, "code"));
}
