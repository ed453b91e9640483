import {
  type ActionApprovalPart,
  assistantMessageIdOf,
  type ChatEventMessage,
  type ChatRunEventOf,
  isPlainObject,
  mergeActionApproval,
  readCustomEvent,
} from "@korvane/protocol";
import { stepIdOf } from "../messages/stepIdOf.ts";
import type { UiMessage, UiMessagePart, UiThinkingPart, UiToolCallPart } from "../messages/UiMessage.ts";
import { parseJson } from "../tools/toolArguments.ts";

type Messages = readonly UiMessage[];
type Parts = UiMessage["parts"];

/**
 * Folds an event of the agent into the messages, to the same parts that the agent stores. A part that a snapshot has
 * brought is continued, not begun again. Only the message being written becomes a new object. Undefined for text of a
 * message that isn't there: something was missed.
 */
export function applyRunEvent(messages: Messages, envelope: ChatEventMessage): Messages | undefined {
  const { event, turnId } = envelope;
  // What has no parent of its own goes into its turn's work message.
  const workId = turnId ? assistantMessageIdOf(turnId) : "";
  const add = (messageId: string, part: UiMessagePart) =>
    changeMessage(opened(messages, messageId, envelope), messageId, (parts) => [...parts, part]);

  switch (event.type) {
    case "TEXT_MESSAGE_START":
      return opened(messages, event.messageId, envelope);
    case "TEXT_MESSAGE_CONTENT":
      if (!messages.some(({ id }) => id === event.messageId)) return undefined;
      return changeMessage(messages, event.messageId, (parts) => appendText(parts, event.delta));
    case "TEXT_MESSAGE_END":
      return changeMessage(messages, event.messageId, (parts) => {
        const index = parts.findLastIndex(({ type }) => type === "text");
        const text = parts[index];
        return text?.type === "text" ? parts.with(index, { ...text, ...endingOf(event) }) : parts;
      });
    case "REASONING_MESSAGE_START":
      return (
        changeStep(messages, event.messageId, (step) => step) ??
        add(event.parentMessageId || workId, stepOf(event.messageId))
      );
    case "REASONING_MESSAGE_CONTENT":
      return (
        changeStep(messages, event.messageId, (step) => extended(step, event.delta)) ??
        add(workId, extended(stepOf(event.messageId), event.delta))
      );
    case "REASONING_MESSAGE_END":
      return changeStep(messages, event.messageId, (step) => ({ ...step, ...endingOf(event) })) ?? messages;
    case "TOOL_CALL_START": {
      const { toolCallId, toolCallName: toolName, startedAt } = event;
      const call = {
        type: "tool-call",
        toolCallId,
        toolName,
        state: "input-streaming",
        status: "running",
        startedAt,
        arguments: "",
      } as const;
      return changeCall(messages, toolCallId, (held) => [held]) ?? add(event.parentMessageId || workId, call);
    }
    case "TOOL_CALL_ARGS": {
      const { toolCallId, delta } = event;
      return (
        changeCall(messages, toolCallId, (call) => [{ ...call, arguments: (call.arguments ?? "") + delta }]) ?? messages
      );
    }
    case "TOOL_CALL_END": {
      const { status, endedAt, durationMs } = event;
      const ending = { state: "output-available", status, endedAt, durationMs };
      return changeCall(messages, event.toolCallId, (call) => [{ ...call, ...ending }]) ?? messages;
    }
    case "TOOL_CALL_RESULT":
      return changeCall(messages, event.toolCallId, (call) => [call, resultOf(call, event)]) ?? messages;
    case "CUSTOM": {
      const known = readCustomEvent(event);
      if (known?.name !== "action-approval-updated") return messages;
      const { approval } = known.value;
      const isHeld = (part: UiMessagePart): part is ActionApprovalPart =>
        part.type === "action-approval" && part.partId === approval.partId;
      const isCall = (part: UiMessagePart) => part.type === "tool-call" && part.toolCallId === approval.toolCallId;
      // Without call and turn it gets a message of its own.
      const messageId =
        messages.findLast(({ parts }) => parts.some(isCall))?.id || workId || `action-approvals:${approval.toolCallId}`;
      return replacePart(messages, isHeld, (held) => [mergeActionApproval(held, approval)]) ?? add(messageId, approval);
    }
    default:
      // The runtime's business.
      return messages;
  }
}

/** With that message, if it wasn't there. */
function opened(messages: Messages, id: string, { turnId, streamEpoch, seq }: ChatEventMessage): Messages {
  if (!id || messages.some((message) => message.id === id)) return messages;
  const openedAt = streamEpoch ? { streamEpoch, atSeq: seq } : undefined;
  return [...messages, { id, role: "assistant", turnId, openedAt, createdAt: new Date(), parts: [] }];
}

function appendText(parts: Parts, delta: string): Parts {
  const last = parts.at(-1);
  if (last?.type === "text" && last.state !== "done") return parts.with(-1, extended(last, delta));
  return [...parts, { type: "text", state: "streaming", content: delta }];
}

/** The stored `text` would stay behind, so it goes. */
function extended<Prose extends { content: string; text?: string }>(part: Prose, delta: string): Prose {
  return { ...part, text: undefined, content: part.content + delta };
}

function endingOf({ endedAt, durationMs }: { endedAt?: string; durationMs?: number }) {
  return { state: "done", endedAt, durationMs };
}

const stepOf = (stepId: string): UiThinkingPart => ({ type: "thinking", stepId, state: "streaming", content: "" });

function resultOf(call: UiToolCallPart, event: ChatRunEventOf<"TOOL_CALL_RESULT">): UiMessagePart {
  const { toolCallId, content, displayContent, presentation, artifacts } = event;
  const output = parseJson(content) ?? content;
  const errorText = isPlainObject(output) && typeof output.errorText === "string" ? output.errorText : undefined;
  return {
    type: "tool-result",
    state: "output-available",
    toolCallId,
    toolName: call.toolName,
    ok: event.ok ?? call.status !== "failed",
    output,
    displayContent,
    presentation,
    artifacts,
    errorText,
  };
}

function changeMessage(messages: Messages, messageId: string, change: (parts: Parts) => Parts): Messages {
  const index = messages.findLastIndex(({ id }) => id === messageId);
  const message = messages[index];
  return message ? messages.with(index, { ...message, parts: change(message.parts) }) : messages;
}

function changeStep(messages: Messages, stepId: string, change: (step: UiThinkingPart) => UiThinkingPart) {
  const isStep = (part: UiMessagePart): part is UiThinkingPart => part.type === "thinking" && stepIdOf(part) === stepId;
  return replacePart(messages, isStep, (step) => [change(step)]);
}

function changeCall(messages: Messages, toolCallId: string, change: (call: UiToolCallPart) => Parts) {
  const isCall = (part: UiMessagePart): part is UiToolCallPart =>
    part.type === "tool-call" && part.toolCallId === toolCallId;
  return replacePart(messages, isCall, change);
}

/** Nothing when no message holds such a part. */
function replacePart<Part extends UiMessagePart>(
  messages: Messages,
  isWanted: (part: UiMessagePart) => part is Part,
  replace: (part: Part) => Parts,
): Messages | undefined {
  const message = messages.findLast(({ parts }) => parts.some(isWanted));
  if (!message) return undefined;
  return changeMessage(messages, message.id, (parts) =>
    parts.flatMap((part) => (isWanted(part) ? replace(part) : part)),
  );
}
