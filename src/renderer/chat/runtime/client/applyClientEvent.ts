import { isPlainObject } from "@korvane/protocol";
import { parseJson } from "../../../tools/display/arguments/toolArguments.ts";
import { stepIdOf, toolCallIdOf } from "../messages/partIds.ts";
import type { UiMessage, UiMessagePart, UiThinkingPart, UiToolCallPart } from "../messages/UiMessage.ts";
import type { ClientEvent } from "../stream/ClientEvent.ts";

type Messages = readonly UiMessage[];
type Parts = UiMessage["parts"];
type EventOf<Type extends ClientEvent["type"]> = Extract<ClientEvent, { type: Type }>;

/**
 * Folds an event into the messages, to the same parts that the agent stores. A part that a snapshot has brought is
 * continued, not begun again. Only the message being written becomes a new object.
 */
export function applyClientEvent(messages: Messages, event: ClientEvent): Messages {
  switch (event.type) {
    case "TEXT_MESSAGE_START": {
      const { messageId: id, turnId, openedAt } = event;
      return [...messages, { id, role: "assistant", turnId, openedAt, createdAt: new Date(), parts: [] }];
    }
    case "TEXT_MESSAGE_CONTENT":
      return changeMessage(messages, event.messageId, (parts) => appendText(parts, event.delta));
    case "TEXT_MESSAGE_END":
      return changeMessage(messages, event.messageId, (parts) => {
        const index = parts.findLastIndex(({ type }) => type === "text");
        const text = parts[index];
        return text?.type === "text" ? parts.with(index, { ...text, ...endingOf(event) }) : parts;
      });
    case "STEP_STARTED": {
      const { stepId, parentMessageId } = event;
      return (
        changeStep(messages, stepId, (step) => ({ ...step, stepId })) ??
        addPart(messages, parentMessageId, { type: "thinking", stepId, state: "streaming", content: "" })
      );
    }
    case "REASONING_MESSAGE_CONTENT":
      return changeStep(messages, event.messageId, (step) => extended(step, event.delta)) ?? messages;
    case "REASONING_MESSAGE_END":
      return changeStep(messages, event.messageId, (step) => ({ ...step, ...endingOf(event) })) ?? messages;
    case "TOOL_CALL_START":
      return changeCall(messages, event, (call) => [call]) ?? addPart(messages, event.parentMessageId, callOf(event));
    case "TOOL_CALL_ARGS":
      return (
        changeCall(messages, event, (call) => [{ ...call, arguments: (call.arguments ?? "") + event.delta }]) ??
        messages
      );
    case "TOOL_CALL_END": {
      const { status, endedAt, durationMs } = event;
      const ending = { state: "output-available", status, endedAt, durationMs };
      return changeCall(messages, event, (call) => [{ ...call, ...ending }]) ?? messages;
    }
    case "TOOL_CALL_RESULT":
      return changeCall(messages, event, (call) => [call, resultOf(call, event)]) ?? messages;
    default:
      return messages;
  }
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

function callOf({ toolCallId, toolCallName, startedAt, arguments: json }: EventOf<"TOOL_CALL_START">): UiToolCallPart {
  return {
    type: "tool-call",
    id: toolCallId,
    toolCallId,
    name: toolCallName,
    toolName: toolCallName,
    state: "input-streaming",
    status: "running",
    startedAt,
    arguments: json ?? "",
  };
}

function resultOf(call: UiToolCallPart, event: EventOf<"TOOL_CALL_RESULT">): UiMessagePart {
  const { toolCallId, content, displayContent, presentation, artifacts } = event;
  const output = parseJson(content) ?? content;
  const errorText = isPlainObject(output) && typeof output.errorText === "string" ? output.errorText : undefined;
  return {
    type: "tool-result",
    state: "output-available",
    toolCallId,
    toolName: call.name,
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

function addPart(messages: Messages, messageId: string, part: UiMessagePart): Messages {
  return changeMessage(messages, messageId, (parts) => [...parts, part]);
}

function changeStep(messages: Messages, stepId: string, change: (step: UiThinkingPart) => UiThinkingPart) {
  const isStep = (part: UiMessagePart): part is UiThinkingPart => part.type === "thinking" && stepIdOf(part) === stepId;
  return replacePart(messages, isStep, (step) => [change(step)]);
}

function changeCall(
  messages: Messages,
  { toolCallId }: { toolCallId: string },
  change: (call: UiToolCallPart) => Parts,
) {
  const isCall = (part: UiMessagePart): part is UiToolCallPart =>
    part.type === "tool-call" && toolCallIdOf(part) === toolCallId;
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
