/**
 * - `TIMEOUT`: no answer came in time.
 * - `AGENT_EXIT`: the agent restarted, and its port was replaced, while the request was open.
 * - `AGENT_NOT_READY`: the agent is degraded or switching context, or too many requests wait for a port.
 */
export type AgentTransportErrorCode = "TIMEOUT" | "AGENT_EXIT" | "AGENT_NOT_READY";

/** A request didn't get through to the agent and back. A refusal by the agent is an answer, never this error. */
export class AgentTransportError extends Error {
  override readonly name = "AgentTransportError";
  readonly requestId: string | undefined;

  constructor(
    readonly code: AgentTransportErrorCode,
    { message, requestId }: { message?: string; requestId?: string } = {},
  ) {
    super(message ?? `Agent transport error: ${code}`);
    this.requestId = requestId;
  }
}
