/*
 * Converts a stored message into the form the chat draws, once for each message object. Text gets
 * a content field, calls get their arguments as a JSON string, and a result whose message has no
 * matching call gets one made up in front of it. That call takes its status from the result and,
 * for a few tools, its input from the output.
 */
import {
  type ChatMessage,
  type ChatMessagePart,
  isPlainObject,
  type ToolResultPart,
  takeResultDerivedMark,
} from "@korvane/protocol";
import { isSameToolCallId } from "./isSameToolCallId.ts";
import type { UiMessage, UiMessagePart, UiToolCallPart } from "./UiMessage.ts";

/** The one input that can be read back from the output of each of these tools. */
const INPUT_IN_OUTPUT = new Map([
  ["web_search", "query"],
  ["web_fetch", "url"],
]);

const converted = new WeakMap<ChatMessage, UiMessage>();

/** The same stored message always gives the same object, so that its row isn't drawn again with each snapshot. */
export function toUiMessage(stored: ChatMessage): UiMessage {
  const known = converted.get(stored);
  if (known) return known;
  const { message, derivedPartIds } = takeResultDerivedMark(stored);
  // Only this message is searched. A result whose call lies in another message therefore gets a
  // call of its own here.
  const hasCall = ({ toolCallId }: ToolResultPart) =>
    message.parts.some((part) => part.type === "tool-call" && isSameToolCallId(part.toolCallId, toolCallId));
  const parts = message.parts.flatMap((part): UiMessagePart | UiMessagePart[] =>
    part.type === "tool-result" && !hasCall(part) ? [toolCallFromResult(part), part] : toUiPart(part, derivedPartIds),
  );
  // The cache is keyed by the message as it was passed in, not by the copy without the mark, or
  // the lookup above would never hit.
  const uiMessage = { ...message, id: message.messageId, createdAt: new Date(message.createdAt), parts };
  converted.set(stored, uiMessage);
  return uiMessage;
}

export function statusOfResult({ ok }: Pick<ToolResultPart, "ok">) {
  return ok ? "succeeded" : "failed";
}

function toUiPart(part: ChatMessagePart, derivedPartIds: string[]): UiMessagePart {
  if (part.type === "text" || part.type === "thinking") return { ...part, content: part.text };
  if (part.type !== "tool-call") return part;
  // Arguments already stored win over the input. With neither, the string is "{}", so it can be
  // parsed in each case.
  return {
    ...part,
    arguments: part.arguments ?? JSON.stringify(part.input ?? {}),
    ...(derivedPartIds.includes(part.partId) && { conditionArguments: null }),
  };
}

function toolCallFromResult(result: ToolResultPart): UiToolCallPart {
  const { partId, toolCallId, toolName, output } = result;
  const field = INPUT_IN_OUTPUT.get(toolName);
  // A web_search result with the output { data: { query: "shoes" } } gives the input { query:
  // "shoes" }. An unlisted tool, or a value that isn't a string, gives no input, and the arguments
  // become "{}".
  const value = field && isPlainObject(output) && isPlainObject(output.data) ? output.data[field] : undefined;
  const input = field && typeof value === "string" ? { [field]: value } : undefined;
  return {
    type: "tool-call",
    partId: `${partId}:call`,
    state: "output-available",
    toolCallId,
    toolName,
    status: statusOfResult(result),
    conditionArguments: null,
    ...(input && { input }),
    arguments: JSON.stringify(input ?? {}),
  };
}
