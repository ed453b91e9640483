/*
 * Picks the tool_search, tool_list and tool_get calls out of a message's parts, gathers them into
 * runs and splits a run into stages of neighbouring calls of one kind. A caller asks at an index
 * whether a run starts there, collects its calls, then groups them. The start check and the
 * collecting both rely on readRun, so they agree on where a run ends.
 */
import type { UiMessagePart } from "../../runtime/messages/UiMessage.ts";
import { isStatePart } from "../thread/layout/messageParts.ts";

/** A call by which the agent looks for tools. */
export interface ProcessToolCall {
  id: string;
  name: string;
  arguments: string;
  conditionArguments?: string | null;
  state: string;
  status?: string;
  durationMs?: number;
}

export type ProcessStageKind = "search" | "list" | "get";

export type ProcessStage =
  { kind: ProcessStageKind; tools: ProcessToolCall[] } | { kind: "line"; tool: ProcessToolCall };

const STAGE_KINDS = new Map<unknown, ProcessStageKind>([
  ["tool_search", "search"],
  ["tool_list", "list"],
  ["tool_get", "get"],
]);

export function processToolStageKind(name: unknown): ProcessStageKind | undefined {
  return STAGE_KINDS.get(name);
}

export function isProcessTool(name: unknown): name is string {
  return STAGE_KINDS.has(name);
}

export function toProcessToolCall(part: UiMessagePart | undefined): ProcessToolCall | null {
  if (part?.type !== "tool-call") return null;
  const { toolCallId: id, toolName: name, conditionArguments, state = "", status, durationMs } = part;
  if (!isProcessTool(name) || typeof id !== "string") return null;
  // The key is left out when undefined but kept when null, so the two stay distinguishable.
  const conditions = conditionArguments !== undefined && { conditionArguments };
  return { id, name, arguments: part.arguments ?? "", ...conditions, state, status, durationMs };
}

/** Whether the part at `index` opens a timeline, rather than belonging to one that began earlier. */
export function isProcessToolRunStart(parts: readonly UiMessagePart[], index: number): boolean {
  // Walks from the first part and jumps over whole runs. With search a, its result and search b,
  // the run at 0 ends at 3, so index 2 is passed over and opens nothing.
  let start = 0;
  while (start < index) start = toProcessToolCall(parts[start]) ? readRun(parts, start).end : start + 1;
  return start === index && toProcessToolCall(parts[index]) !== null;
}

export function collectProcessToolRun(parts: readonly UiMessagePart[], start: number): ProcessToolCall[] {
  return readRun(parts, start).calls;
}

export function groupProcessStages(calls: readonly ProcessToolCall[]): ProcessStage[] {
  const stages: ProcessStage[] = [];
  for (const tool of calls) {
    const kind = processToolStageKind(tool.name);
    const last = stages.at(-1);
    if (!kind) stages.push({ kind: "line", tool });
    else if (last?.kind === kind) last.tools.push(tool);
    else stages.push({ kind, tools: [tool] });
  }
  return stages;
}

/** `end` is the index of the first part that isn't of the run. */
function readRun(parts: readonly UiMessagePart[], start: number): { calls: ProcessToolCall[]; end: number } {
  // Keyed by id in order of first appearance. A repeated call keeps the first version but still
  // moves `end` on.
  const calls = new Map<string | undefined, ProcessToolCall>();
  let end = start;
  for (const part of parts.slice(start)) {
    const call = toProcessToolCall(part);
    if (call && !calls.has(call.id)) calls.set(call.id, call);
    // A result without a tool name belongs only if its call was already collected; otherwise it
    // ends the run.
    const isOwnResult = part.type === "tool-result" && (isProcessTool(part.toolName) || calls.has(part.toolCallId));
    if (!call && !isOwnResult && !isStatePart(part)) break;
    end += 1;
  }
  return { calls: [...calls.values()], end };
}
