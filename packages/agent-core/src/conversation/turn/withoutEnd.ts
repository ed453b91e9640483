import type { ChatMessage, ChatMessagePart, ToolCallPart } from "@korvane/protocol";
import { REFUSED } from "../../ground/model/gateway/historyOf.ts";
import { withheld } from "../tools/ToolOutput.ts";

/**
 * A turn without the words of the model's last answer and what its calls have brought: all before them the service has
 * taken. That they were made still shows, so that nothing is done twice. Without any call, it is the user's message.
 */
export function withoutEnd(messages: ChatMessage[]): ChatMessage[] {
  const calls = messages.flatMap(({ parts }) => parts.filter((part) => part.type === "tool-call"));
  const newest = newestOf(calls).map(({ toolCallId }) => toolCallId);
  const takenUntil = calls.at(-newest.length - 1)?.endedAt ?? "";
  const taken = (part: ChatMessagePart): ChatMessagePart | [] => {
    if (part.type === "text" || part.type === "thinking") return (part.startedAt ?? "") < takenUntil ? part : [];
    if ((part.type !== "tool-call" && part.type !== "tool-result") || !newest.includes(part.toolCallId)) return part;
    // Under another id, since the thoughts that came with a call are known by its own.
    const toolCallId = `${part.toolCallId}:refused`;
    if (part.type === "tool-call") return { ...part, toolCallId, input: { refused: true } };
    return { ...part, toolCallId, output: withheld(part.output) };
  };
  return messages.map((message) => {
    if (message.role !== "user") return { ...message, parts: message.parts.flatMap(taken) };
    if (calls.length > 0) return message;
    return { ...message, metadata: {}, parts: [{ type: "text", partId: "refused", text: `[${REFUSED}]` }] };
  });
}

/** The calls of the model's last answer: all of them have begun before the first one ends. */
export function newestOf(calls: ToolCallPart[]): ToolCallPart[] {
  const lastBegun = calls.at(-1)?.startedAt ?? "";
  return calls.filter(({ endedAt }) => (endedAt ?? "") >= lastBegun);
}
