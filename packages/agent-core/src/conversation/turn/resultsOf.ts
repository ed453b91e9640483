import { type ChatMessage, type Check, check, openRecord } from "@korvane/protocol";

/** What a tool has answered in these messages, oldest first. Answers of another form are left out. */
export function resultsOf<Data>({ messages }: { messages: ChatMessage[] }, tool: string, record: Check<Data>): Data[] {
  const Output = openRecord({ data: record });
  const parts = messages.flatMap((message) => message.parts);
  return parts.flatMap((part) => {
    if (part.type !== "tool-result" || part.toolName !== tool) return [];
    const result = check(Output, part.output);
    return result.ok ? [result.value.data] : [];
  });
}
