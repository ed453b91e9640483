import { assistantMessageIdOf, type ChatEventMessage } from "@korvane/protocol";
import type { ClientEvent } from "./ClientEvent.ts";

/** What the client has been told of. */
export interface KnownToClient {
  messageIds: Set<string>;
  reasoningIds: Set<string>;
}

/** The client's events for one of the agent's. What has no parent of its own goes into its turn's work message. */
export function toAgUiEvents(envelope: ChatEventMessage, known: KnownToClient): ClientEvent[] {
  const { event, turnId } = envelope;
  const turnMessageId = turnId ? assistantMessageIdOf(turnId) : "";
  const open = (messageId: string) => synthesizeTextMessageStart(envelope, messageId, known);
  function startStep(stepId: string, parentMessageId: string): ClientEvent[] {
    if (known.reasoningIds.has(stepId)) return [];
    known.reasoningIds.add(stepId);
    return [...open(parentMessageId), { type: "STEP_STARTED", stepId, parentMessageId }];
  }

  switch (event.type) {
    case "RUN_STARTED":
      return [{ type: "RUN_STARTED" }];
    case "RUN_FINISHED":
    case "RUN_CANCELLED":
    case "WAITING_REQUESTED":
      return [{ type: "RUN_FINISHED" }];
    case "RUN_ERROR":
      return [{ type: "RUN_ERROR", message: event.message }];
    case "TEXT_MESSAGE_START":
      return open(event.messageId);
    case "TEXT_MESSAGE_CONTENT":
      return [{ type: event.type, messageId: event.messageId, delta: event.delta }];
    case "REASONING_MESSAGE_START":
      return startStep(event.messageId, event.parentMessageId || turnMessageId);
    case "REASONING_MESSAGE_CONTENT":
      return [...startStep(event.messageId, turnMessageId), event];
    case "TOOL_CALL_START": {
      const parentMessageId = event.parentMessageId || turnMessageId;
      return [...open(parentMessageId), { ...event, parentMessageId }];
    }
    case "TEXT_MESSAGE_END":
    case "REASONING_MESSAGE_END":
    case "TOOL_CALL_ARGS":
    case "TOOL_CALL_END":
    case "TOOL_CALL_RESULT":
      return [event];
    default:
      // The runtime's business.
      return [];
  }
}

/** Nothing for a message that the client holds already. */
export function synthesizeTextMessageStart(
  { turnId, streamEpoch, seq }: ChatEventMessage,
  messageId: string,
  known: KnownToClient,
): ClientEvent[] {
  if (!messageId || known.messageIds.has(messageId)) return [];
  known.messageIds.add(messageId);
  const openedAt = streamEpoch ? { streamEpoch, atSeq: seq } : undefined;
  return [{ type: "TEXT_MESSAGE_START", messageId, turnId, openedAt }];
}
