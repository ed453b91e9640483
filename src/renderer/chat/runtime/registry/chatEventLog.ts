// Ids, types and counts only: never a message's text, a tool's arguments or result, a path or an address.
import type { ChatEventMessage, ChatRunEvent } from "@korvane/protocol";
import type { Logger } from "#shared/logging/Logger.ts";
import type { ModelRetryStatus } from "../state/ChatRuntimeState.ts";
import { isRunEnd } from "../state/EventEnvelope.ts";

export function logFinalization(log: Logger, envelope: ChatEventMessage): void {
  if (envelope.event.type !== "TURN_FINALIZED") return;
  const { status, endedAt, finalAssistantMessageId, artifacts } = envelope.event;
  log.debug("[chat-agui] %cTURN_FINALIZED%c received", "font-weight: bold", "", {
    ...routeOf(envelope),
    status,
    endedAt,
    finalAssistantMessageId,
    artifactCount: Array.isArray(artifacts) ? artifacts.length : 0,
  });
}

export function logModelRetry(
  log: Logger,
  { event, sessionId, requestId, turnId, seq }: ChatEventMessage,
  before: ModelRetryStatus | null,
  after: ModelRetryStatus | null,
): void {
  if (after && event.type === "CUSTOM" && event.name === "MODEL_RETRY_STATUS") {
    const { retryNumber, maxRetries } = after;
    log.info("[chat-model-retry] status received", { sessionId, requestId, turnId, seq, retryNumber, maxRetries });
  } else if (before && !after) {
    const reason = clearingReason(event);
    log.info("[chat-model-retry] status cleared", { sessionId, requestId, turnId: before.turnId, seq, reason });
  }
}

function clearingReason(event: ChatRunEvent): string {
  if (event.type === "TEXT_MESSAGE_CONTENT") return "text_output";
  if (event.type === "REASONING_MESSAGE_CONTENT") return "reasoning_output";
  if (event.type === "TOOL_CALL_START") return "tool_call";
  return isRunEnd(event) || event.type === "TURN_FINALIZED" ? "turn_terminal" : "state_reset";
}

export function routeOf({ requestId, sessionId, turnId, streamEpoch, seq, eventId }: ChatEventMessage) {
  return { requestId, sessionId, turnId, streamEpoch: streamEpoch ?? null, seq, eventId: eventId ?? null };
}
