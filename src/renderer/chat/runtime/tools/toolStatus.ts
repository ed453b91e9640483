import { asRecord } from "#shared/looseRecords.ts";

export type ToolStatus = "running" | "completed" | "failed" | "cancelled";

type Word = string | undefined;

/** The words by which a call's `status` says that it has ended. */
const ENDED_STATUSES = new Map<Word, ToolStatus>([
  ["complete", "completed"],
  ["completed", "completed"],
  ["succeeded", "completed"],
  ["failed", "failed"],
  ["error", "failed"],
  ["cancelled", "cancelled"],
]);

/** The words by which its stream `state` does. */
const ENDED_STATES = new Map<Word, ToolStatus>([
  ["output-available", "completed"],
  ["output-error", "failed"],
  ["cancelled", "cancelled"],
]);

/** For chips and for the replay: an ended status counts first, then an ended state. */
export function normalizeToolStatus(status: Word, state: Word): ToolStatus {
  return ENDED_STATUSES.get(status) ?? ENDED_STATES.get(state) ?? statusOfWord(status ?? state);
}

/** For process lines: the same, except that a cancelled state doesn't overrule a status. */
export function pickProcessStatus(status: Word, state: Word): ToolStatus {
  return normalizeToolStatus(status, state === "cancelled" && status !== undefined ? undefined : state);
}

/** For a question to the user: its resolution counts first, and its state only when it has no status. */
export function pickWaitingStatus(status: Word, state: Word, result: unknown): ToolStatus {
  return waitingResolutionStatus(result) ?? statusOfWord(status ?? state);
}

export function waitingResolutionStatus(result: unknown): ToolStatus | undefined {
  const resolution = asRecord(asRecord(result).data).resolution ?? asRecord(result).resolution;
  if (resolution === "answered") return "completed";
  return resolution === "skipped" || resolution === "cancelled" ? "cancelled" : undefined;
}

/** A call that was stopped at work, given its output. What it has done by then, nobody knows. */
export const wasCutOff = (output: unknown) => asRecord(asRecord(output).data).toolExecutionStatus === "unknown";

function statusOfWord(word: Word): ToolStatus {
  return ENDED_STATUSES.get(word) ?? ENDED_STATES.get(word) ?? "running";
}
