/*
 * Turns chat messages into LangChain messages, part by part and in their order. Each takes its
 * part's id, and a tool call and its result are tied together by the same toolCallId.
 */
import { type ChatMessage, type ChatMessagePart, isPlainObject } from "@korvane/protocol";
import { AIMessage, type BaseMessage, ToolMessage } from "@langchain/core/messages";

/** The agent's part of a turn, as the studio shows it. A message that it has already is replaced by its id. */
export function shownMessages(messages: ChatMessage[]): BaseMessage[] {
  return messages.flatMap(({ role, parts }) => (role === "user" ? [] : parts.flatMap(shownPart)));
}

function shownPart(part: ChatMessagePart): BaseMessage[] {
  switch (part.type) {
    case "text":
      return [new AIMessage({ id: part.partId, content: part.text })];
    case "tool-call": {
      const { partId, toolCallId, toolName, input } = part;
      // Input that is no plain object, such as a string or a list, is shown as a call without
      // arguments.
      const call = { id: toolCallId, name: toolName, args: isPlainObject(input) ? input : {} };
      return [new AIMessage({ id: partId, content: "", tool_calls: [call] })];
    }
    case "tool-result": {
      const { partId, toolCallId, toolName, ok } = part;
      // JSON.stringify(undefined) gives undefined and no text, so a missing output becomes "null".
      const content = JSON.stringify(part.output ?? null);
      const status = ok ? "success" : "error";
      return [new ToolMessage({ id: partId, tool_call_id: toolCallId, name: toolName, content, status })];
    }
    default:
      return [];
  }
}
