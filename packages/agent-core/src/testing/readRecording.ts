import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentPortMessage, PagePortMessage } from "@korvane/protocol";

/** The first words of the runs that are kept in recordings/. `npm run record` plays them anew. */
export const RECORDED_WORDS = ["hello", "ask", "approve", "plan", "agents", "fail", "retry", "gap"] as const;
export type RecordedWord = (typeof RECORDED_WORDS)[number];

/** One message on a window's port: "in" is to the agent. */
export type RecordedMessage = { t: number; port: number } & (
  | { dir: "in"; message: PagePortMessage }
  | { dir: "out"; message: AgentPortMessage }
);

export function recordingPathOf(word: RecordedWord): string {
  return join(import.meta.dirname, "../../recordings", `${word}.jsonl`);
}

/** A new chat's request, its answer if the agent asked something, and at the end the session's snapshot. */
export function readRecording(word: RecordedWord): RecordedMessage[] {
  const lines = readFileSync(recordingPathOf(word), "utf8").trimEnd().split("\n");
  return lines.map((line) => JSON.parse(line));
}
