import type { ToolPresentationSnapshot } from "@korvane/protocol";
import type { Icon } from "@phosphor-icons/react";
import type { UiMessagePart } from "../../runtime/messages/UiMessage.ts";
import { normalizeToolName, WAITING_TOOL } from "../../runtime/tools/toolNames.ts";
import { buildToolDisplayItem, type ToolDisplayItem } from "./buildToolDisplayItem.ts";
import { SILENT_TOOLS } from "./catalog/silentTools.ts";
import { getToolLineEntry } from "./catalog/toolLineCatalog.ts";
import { TOOL_LINE_GROUPS, type ToolGroupId } from "./catalog/toolLineGroups.ts";
import { normalizeToolCallPart } from "./NormalizedToolCall.ts";

export interface ToolDisplayGroup {
  kind: "group";
  groupId: ToolGroupId;
  icon: Icon;
  label: string;
  count: number;
  tools: ToolDisplayItem[];
}

export type ToolListEntry = ToolDisplayItem | ToolDisplayGroup;

/** Calls that follow one another and are of one group, or else a single call. */
interface Stretch {
  groupId: ToolGroupId | undefined;
  tools: ToolDisplayItem[];
}

/** The lines of a run of calls. Silent calls, results and compactions neither show nor part two calls of a group. */
export function groupToolCalls(parts: readonly UiMessagePart[], snapshot: ToolPresentationSnapshot): ToolListEntry[] {
  const stretches: Stretch[] = [];
  let open: Stretch | undefined;
  for (const part of markCancelledApprovals(mergeWaitingResults(parts))) {
    if (!["tool-call", "tool-result", "context-compaction"].includes(part.type)) open = undefined;
    const call = normalizeToolCallPart(part);
    if (!call || SILENT_TOOLS.has(call.name)) continue;
    const entry = getToolLineEntry(call.name);
    const groupId = entry?.joinsGroup ? entry.groupId : undefined;
    if (!groupId || open?.groupId !== groupId) {
      open = { groupId, tools: [] };
      stretches.push(open);
    }
    open.tools.push(buildToolDisplayItem(call, snapshot));
  }
  return stretches.flatMap<ToolListEntry>(({ groupId, tools }) =>
    groupId && tools.length > 1 ? toGroup(groupId, tools) : tools,
  );
}

/** Moves the result of each question to the user into its call. */
export function mergeWaitingResults(parts: readonly UiMessagePart[]): UiMessagePart[] {
  const questions = new Map<string | undefined, { result?: unknown }>();
  return parts.flatMap((part): UiMessagePart | [] => {
    if (part.type === "tool-result" && isWaitingTool(part.toolName)) {
      const question = questions.get(part.toolCallId);
      if (question) question.result = part.output;
      return question ? [] : part;
    }
    if (part.type !== "tool-call") return part;
    if (!part.toolCallId || !isWaitingTool(part.toolName)) return part;
    const question = { ...part };
    questions.set(part.toolCallId, question);
    return question;
  });
}

/** A call whose operation was cancelled at its approval may itself still say that it runs. */
export function markCancelledApprovals(parts: readonly UiMessagePart[]): readonly UiMessagePart[] {
  const cancelledIds = new Set<string | undefined>(
    parts.flatMap((part) =>
      part.type === "action-approval" && part.toolExecutionStatus === "cancelled" ? part.toolCallId : [],
    ),
  );
  if (cancelledIds.size === 0) return parts;
  return parts.map((part) =>
    part.type === "tool-call" && cancelledIds.has(part.toolCallId) ? { ...part, status: "cancelled" } : part,
  );
}

function isWaitingTool(name: string | undefined): boolean {
  return name !== undefined && normalizeToolName(name) === WAITING_TOOL;
}

/** A group is done when none of its calls runs, however they ended: each line tells its own outcome. */
function toGroup(groupId: ToolGroupId, tools: ToolDisplayItem[]): ToolDisplayGroup {
  const group = TOOL_LINE_GROUPS[groupId];
  const status = tools.some((tool) => tool.status === "running") ? "running" : "completed";
  return {
    kind: "group",
    groupId,
    icon: group.icon,
    label: `${group[status]} ${tools.length} 个`,
    count: tools.length,
    tools,
  };
}
