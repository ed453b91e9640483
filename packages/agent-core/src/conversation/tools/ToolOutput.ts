import { isPlainObject, type ToolResultPresentation } from "@korvane/protocol";

/** What a call gives back, to the model and to the pages alike. */
export interface ToolOutput {
  ok: boolean;
  data: unknown;
  errorText?: string;
  /** `data` holds only the start of a long result. */
  truncated?: boolean;
  /** The child session of a `spawn_agent` call. */
  sessionId?: string;
  /** What the call has shown or made of files, by path. The model doesn't read that. */
  seenFiles?: Record<string, SeenFile>;
  /** It failed before anything from outside came in. The model doesn't read that. */
  isOurs?: boolean;
  /** The model's service takes no request with it. */
  isRefused?: boolean;
  /** For the model: one of `NOTES`. */
  note?: string;
}

export interface SeenFile {
  modifiedAt: string;
  /** From its beginning to its end. */
  isWhole: boolean;
}

/** Whether a call without a good result was carried out. A model that simply goes on would otherwise do it again. */
export const NOTES = {
  notBegun: "It was stopped before it began: nothing was done.",
  rejected: "The user said no to this.",
  behindQuestion: "Nothing was done: your question comes first. Call it again if the answer allows it.",
  cutOff:
    "It was cut off at work, and may have been carried out or still be under way. Find out before you do it again.",
  /** Only a fact: most such commands change nothing, and needn't be followed up. */
  ended: "It ran until it ended. What it had done by then stays done.",
  leftRunning: "No command goes on after its call. These still ran, and were ended:",
  changedBeside:
    "Another agent has changed these since you last wrote or read them, and the command may have used that:",
  failed: "It may have taken effect all the same. Find out before you do it again.",
};

/** Its text is ours, and nothing from outside has come in. */
export class OwnWords extends Error {}

export function failedOutput(cause: unknown): ToolOutput {
  const errorText = cause instanceof Error ? cause.message : String(cause);
  return { ok: false, data: { error: errorText }, errorText, ...(cause instanceof OwnWords && { isOurs: true }) };
}

/** For the model. */
export const withheld = (output: unknown) => ({ ...Object(output), isRefused: true });

/** The text that the pages make of a stored output, so that a live result and a replayed one read the same. */
export function displayContentOf(toolName: string, output: ToolOutput): string {
  const { data } = output;
  if (toolName === "tool_action" || data === undefined || data === null) return JSON.stringify(output, null, 2);
  if (typeof data === "string") return data;
  return isPlainObject(data) && typeof data.content === "string" ? data.content : JSON.stringify(data, null, 2);
}

/** Without one, a live page would take the whole output for the data. Unless the tool says, the data's form decides. */
export function presentationOf({ data }: ToolOutput, kind?: ToolResultPresentation["kind"]): ToolResultPresentation {
  const form = Array.isArray(data) ? "list" : isPlainObject(data) ? "key-value" : "receipt";
  return { version: 1, kind: kind ?? form, data: data ?? null };
}
