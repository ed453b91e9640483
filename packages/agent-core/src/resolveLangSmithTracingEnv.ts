/** The tracing variables to add to the agent's environment: none, since this agent sends no traces. */
export function resolveLangSmithTracingEnv(_env: Record<string, string | undefined>): Record<string, string> {
  return {};
}
