import type { SwitchContextResult, UnloadContextResult, UpdateTokenResult } from "@korvane/protocol";

export const AGENT_MISMATCH_MESSAGE = "The agent context did not activate the requested account.";

/** The agent's process is gone. It holds no context then, and its successor is brought to the committed one. */
export class AgentNotRunningError extends Error {
  override readonly name = "AgentNotRunningError";
  readonly code = "AGENT_NOT_RUNNING";

  constructor(message = "The agent is not running", options?: ErrorOptions) {
    super(message, options);
  }
}

/** The agent runs but hasn't answered in time. It may still do what it was asked. */
export class AgentSilentError extends Error {
  override readonly name = "AgentSilentError";
  readonly code = "AGENT_TIMEOUT";
}

/** The agent has answered, but not with what was asked of it. */
export class AgentRefusedError extends Error {
  override readonly name = "AgentRefusedError";
  readonly code = "AGENT_REFUSED";

  constructor(readonly answer: SwitchContextResult | UnloadContextResult | UpdateTokenResult) {
    super("error" in answer ? answer.error.message : AGENT_MISMATCH_MESSAGE);
  }
}
