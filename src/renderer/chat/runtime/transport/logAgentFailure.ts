import { isRetryableAgentError } from "./isRetryableAgentError.ts";

/** An agent that is away for a moment, as in every change of company, is nothing to report as an error. */
export function logAgentFailure(text: string, error: unknown): void {
  const log = isRetryableAgentError(error) ? console.warn : console.error;
  log(text, error);
}
