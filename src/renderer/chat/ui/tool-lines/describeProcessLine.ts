/*
 * Turns a process call, or a bare name, into the icon, text and status of one line. Arguments and
 * status are parsed first, because both the snapshot's presentation and the built-in wording
 * depend on them. The snapshot wins where it has something to say; the catalog entry comes next,
 * then generic fallbacks.
 */
import type { ToolPresentationSnapshot } from "@korvane/protocol";
import type { Icon } from "@phosphor-icons/react";
import { asRecord } from "#shared/looseRecords.ts";
import type { Translate } from "../../../i18n/i18n.ts";
import { parseJson, parseToolArguments } from "../../runtime/tools/toolArguments.ts";
import { humanizeToolName } from "../../runtime/tools/toolNames.ts";
import { pickProcessStatus, type ToolStatus } from "../../runtime/tools/toolStatus.ts";
import { getToolIcon } from "./catalog/getToolIcon.ts";
import { getProcessLineEntry, type ProcessLineEntry } from "./catalog/processLineCatalog.ts";
import { hasChinese, splitAtPlaceholder } from "./catalog/toolCopy.ts";
import type { ProcessToolCall } from "./processRuns.ts";
import { resolveToolPresentation } from "./toolPresentation.ts";

/** A silent call, or a bare name for work that isn't a call, such as a plan being written. */
export type ProcessLinePart = Pick<ProcessToolCall, "name"> & Partial<ProcessToolCall> & { label?: string };

export function describeProcessLine(
  part: ProcessLinePart,
  snapshot: ToolPresentationSnapshot,
  t: Translate<"chat">,
): { icon: Icon; text: string; status: ToolStatus } {
  const { name, conditionArguments } = part;
  const entry = getProcessLineEntry(name);
  const args = parseToolArguments(part.arguments);
  const status = pickProcessStatus(part.status, part.state);
  const surface = "process-line";
  const presented = resolveToolPresentation(snapshot, { name, args, surface, status, conditionArguments });
  // An entry with copy has its own sentence for the status, cancelled included. The other branch
  // has one label for all statuses, so `labelIn` must add the cancelled wording. A label on the
  // part itself comes before the catalog's and the counted one.
  const text = entry?.copy
    ? fillSentence(entry.copy[status], entry.summary?.(args) ?? "")
    : labelIn(status, part.label ?? labelOf(part, entry, t));
  // An empty label from the snapshot also falls back on the built-in text, hence `||` and not
  // `??`.
  return { icon: presented?.icon ?? entry?.icon ?? getToolIcon(name), text: presented?.label || text, status };
}

/**
 * Gives undefined unless `requests` is an array. An empty array gives 0, which still counts as
 * known and so picks the label with a count.
 */
export function countDataRequests(argumentsText: string | undefined): number | undefined {
  const { requests } = asRecord(parseJson(argumentsText));
  return Array.isArray(requests) ? requests.length : undefined;
}

function fillSentence(sentence: string, summary: string): string {
  const around = splitAtPlaceholder(sentence);
  // The space before the placeholder is trimmed and put back only with a summary: "mail" gives
  // "已完成工具搜索 mail", while an empty summary leaves no gap. A sentence without a placeholder stays
  // as it is, and its summary is dropped.
  return around ? `${around.before.trimEnd()}${summary && ` ${summary}`}${around.after}` : sentence;
}

function labelOf(part: ProcessLinePart, entry: ProcessLineEntry | undefined, t: Translate<"chat">): string {
  const count = part.name === "dunmere_validate_request" ? countDataRequests(part.arguments) : undefined;
  if (count !== undefined) return t("tool.process.validateDataRequestWithCount", { count });
  return t(entry?.labelKey ?? "tool.process.browserAction", { toolName: humanizeToolName(part.name) });
}

/** The label's own language picks the words, which needn't be the window's. */
function labelIn(status: ToolStatus, label: string): string {
  if (status !== "cancelled") return label;
  return hasChinese(label) ? `已取消${label.replace(/^正在/, "")}` : `Cancelled ${label}`;
}
