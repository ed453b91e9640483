import { type Check, check, openRecord } from "@korvane/protocol";
import type { Transcript } from "./Transcript.ts";

/** What a tool has answered so far in the logical turn, oldest first. Answers of another form are left out. */
export function resultsOf<Data>(transcript: Transcript, tool: string, record: Check<Data>): Data[] {
  const Output = openRecord({ data: record });
  return transcript.partsOf("tool-result").flatMap(({ toolName, output }) => {
    const result = check(Output, output);
    return toolName === tool && result.ok ? [result.value.data] : [];
  });
}
