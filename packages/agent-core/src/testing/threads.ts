/*
 * Brings an agent's messages into one comparable shape by two routes: storedThread converts saved
 * messages, and liveThread replays stream events onto a copy of an earlier thread. The routes
 * share shownPartOf, which the live one needs just for approvals, since those arrive as whole
 * parts. Events must come in stream order, because a delta extends a part that an earlier event
 * began and a result is placed by its call.
 */
import {
  assistantMessageIdOf,
  type ChatEventMessage,
  type ChatMessage,
  type ChatMessagePart,
  readCustomEvent,
} from "@korvane/protocol";

/** What a user sees of the agent's messages, by message id. Made from events or from the store, it must be the same. */
export type Thread = Record<string, ShownPart[]>;
/**
 * Text parts get no id on either route, so a text delta can't look its part up by one.
 */
type ShownPart = { type: string; id?: string; text?: string } & Record<string, unknown>;

export function storedThread(messages: ChatMessage[]): Thread {
  const answers = messages.filter(({ role }) => role !== "user");
  return Object.fromEntries(answers.map(({ messageId, parts }) => [messageId, parts.map(shownPartOf)]));
}

function shownPartOf(part: ChatMessagePart): ShownPart {
  const { type, partId: id } = part;
  switch (part.type) {
    case "text":
      return { type, text: part.text };
    case "thinking":
      return { type, id, text: part.text };
    case "tool-call":
      // The arguments stay an unparsed string, because the live route gathers them from deltas.
      return { type, id: part.toolCallId, name: part.toolName, text: part.arguments, status: part.status };
    case "tool-result":
      return { type, id: part.toolCallId, output: part.output, shown: part.displayContent, files: part.artifacts };
    case "context-compaction":
      return { type, id: part.attemptId, status: part.status };
    default:
      return { ...part, id };
  }
}

/** Folds events as a page does, on top of what a snapshot held. Shares no code with the agent's own bookkeeping. */
export function liveThread(envelopes: ChatEventMessage[], before: Thread = {}): Thread {
  const thread = structuredClone(before);
  for (const envelope of envelopes) fold(thread, envelope);
  return thread;
}

function fold(thread: Thread, { event, turnId }: ChatEventMessage): unknown {
  const partsOf = (messageId = assistantMessageIdOf(turnId)) => {
    thread[messageId] ??= [];
    return thread[messageId];
  };
  // Searches all messages, since a delta or status event is matched by the part's id alone. The
  // first match wins: fold puts a result behind its call, so a status update reaches the call
  // although both have the same id.
  const find = (id: string) =>
    Object.values(thread)
      .flat()
      .find((part) => part.id === id);
  const extend = (part: ShownPart | undefined, delta: string) =>
    part && Object.assign(part, { text: part.text + delta });
  switch (event.type) {
    case "TEXT_MESSAGE_START":
      return partsOf(event.messageId).push({ type: "text", text: "" });
    case "TEXT_MESSAGE_CONTENT":
      // Takes the message's last part, so no other part may be added between a text's start and
      // its deltas.
      return extend(partsOf(event.messageId).at(-1), event.delta);
    case "REASONING_MESSAGE_START":
      return partsOf(event.parentMessageId).push({ type: "thinking", id: event.messageId, text: "" });
    case "REASONING_MESSAGE_CONTENT":
      return extend(find(event.messageId), event.delta);
    case "TOOL_CALL_START": {
      const { toolCallId: id, toolCallName: name, status } = event;
      return partsOf(event.parentMessageId).push({ type: "tool-call", id, name, text: "", status });
    }
    case "TOOL_CALL_ARGS":
      return extend(find(event.toolCallId), event.delta);
    case "TOOL_CALL_END":
      return Object.assign(find(event.toolCallId) ?? {}, { status: event.status });
    case "TOOL_CALL_RESULT": {
      const { toolCallId: id, content, displayContent: shown, artifacts: files } = event;
      const parts = partsOf(event.messageId);
      const result = { type: "tool-result", id, output: JSON.parse(content), shown, files };
      // A result may come after later calls: with calls A and B held, A's result gives A, result
      // A, B. If the call isn't in this message, findIndex gives -1 and the result goes to the
      // front.
      return parts.splice(parts.findIndex((part) => part.id === id) + 1, 0, result);
    }
    case "CONTEXT_COMPACTION_STARTED":
      return partsOf().push({ type: "context-compaction", id: event.attemptId, status: "running" });
    case "CONTEXT_COMPACTION_FINISHED":
      return Object.assign(find(event.attemptId) ?? {}, { status: event.status });
    case "CUSTOM": {
      const custom = readCustomEvent(event);
      if (custom?.name !== "action-approval-updated") return;
      const approval = shownPartOf(custom.value.approval);
      const held = find(custom.value.approval.partId);
      // A known approval is updated where it stands. A new one goes to the end of the message that
      // has its tool call, or else of the turn's default message.
      if (held) return Object.assign(held, approval);
      const withCall = Object.values(thread).find((parts) =>
        parts.some(({ id }) => id === custom.value.approval.toolCallId),
      );
      return (withCall ?? partsOf()).push(approval);
    }
  }
}

/** The text of the turn's last answer. */
export const answerIn = (thread: Thread, turnId: string) => thread[`${turnId}:final`]?.[0]?.text ?? "";
