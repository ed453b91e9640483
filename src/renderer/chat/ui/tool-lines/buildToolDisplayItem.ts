/*
 * Turns one tool call and a presentation snapshot into the item that its chat line shows. The
 * normalized name picks a catalog entry, the status picks one of the entry's four sentences, and
 * the arguments, or the answers for the waiting tool, give the subject. A label or icon found
 * through the snapshot goes before the catalog's. Otherwise the subject is set into the sentence
 * at its placeholder, or follows it as the summary. The status must be settled first, since both
 * the snapshot lookup and the choice of sentence need it.
 */
import type { ToolPresentationSnapshot } from "@korvane/protocol";
import type { Icon } from "@phosphor-icons/react";
import { parseToolArguments, type ToolArguments } from "../../runtime/tools/toolArguments.ts";
import { normalizeToolName, WAITING_TOOL } from "../../runtime/tools/toolNames.ts";
import { normalizeToolStatus, pickWaitingStatus, type ToolStatus } from "../../runtime/tools/toolStatus.ts";
import { summarizeToolArguments } from "./arguments/summarizeToolArguments.ts";
import { type AskedQuestion, buildAskedQuestions, summarizeWaitingAnswers } from "./askedQuestions.ts";
import { GenericToolIcon } from "./catalog/getToolIcon.ts";
import { isAlreadyInstalled } from "./catalog/integrationLines.ts";
import type { ToolLineEntry } from "./catalog/ToolLineEntry.ts";
import { hasChinese, splitAtPlaceholder, toolCopy } from "./catalog/toolCopy.ts";
import { lookupToolDisplayLabel } from "./catalog/toolDisplayLabels.ts";
import { getToolLineEntry } from "./catalog/toolLineCatalog.ts";
import type { NormalizedToolCall } from "./NormalizedToolCall.ts";
import { resolveToolPresentation } from "./toolPresentation.ts";

/** The pieces of a label that has the call's subject inside it; joined, they are the label. */
interface SplitLabel {
  labelPrefix: string;
  labelParameter: string;
  labelParameterHasLeadingSpace: boolean;
  labelSuffix: string;
}

export interface ToolDisplayItem extends Partial<SplitLabel> {
  kind: "tool";
  tool: NormalizedToolCall;
  icon: Icon;
  /**
   * Stays the call's own status even when the label of a cut-off call is worded as running.
   */
  status: ToolStatus;
  label: string;
  /** Shown after the label. */
  summary: string;
  waitingQuestions?: AskedQuestion[];
}

export function buildToolDisplayItem(tool: NormalizedToolCall, snapshot: ToolPresentationSnapshot): ToolDisplayItem {
  const { result, conditionArguments } = tool;
  const name = normalizeToolName(tool.name);
  const entry = getToolLineEntry(name) ?? fallbackEntry(name);
  const args = parseToolArguments(tool.arguments);
  const status = statusOf(name, tool);
  // "Didn't run" would be untrue of a call that was stopped at work.
  const told = tool.isCutOff ? "running" : status;
  const call = { name, args, surface: "tool-card", status: told, conditionArguments } as const;
  const presented = resolveToolPresentation(snapshot, call);

  const subject = subjectOf(name, entry, args, result);
  // An entry may keep a separate sentence for a call without a subject, but copyFor still goes
  // before either. It gets the raw status word, because a word such as "already_installed" is lost
  // once normalized.
  const usualCopy = subject ? entry.copy : (entry.fallbackCopy ?? entry.copy);
  const template = (entry.copyFor?.(args, tool.status ?? tool.state, result) ?? usualCopy)[told];
  // A label from the snapshot is used whole, so it is not split, and the subject of an inline
  // entry is then left out rather than moved behind it.
  const split = !presented?.label && entry.inlineSummary ? splitLabel(template, subject) : undefined;
  const trailingSummary = entry.inlineSummary ? "" : subject;
  const label = split ? split.labelPrefix + subject + split.labelSuffix : presented?.label || template;
  // The warning is added to the label and to labelPrefix alike, so that the joined pieces still
  // equal the label.
  const warning = tool.isCutOff ? cutOffIn(label) : "";
  return {
    kind: "tool",
    tool,
    icon: presented?.icon ?? entry.icon,
    status,
    label: warning + label,
    summary: name === "tool_action" ? summarizeToolArguments(args.arguments) : trailingSummary,
    ...(split && { ...split, labelPrefix: warning + split.labelPrefix }),
    ...(name === WAITING_TOOL && { waitingQuestions: buildAskedQuestions(args, result) }),
  };
}

/** It comes first, since a long line is cut at its end. The label's own language picks the words. */
const cutOffIn = (label: string) =>
  hasChinese(label) ? "中途停止，可能已生效：" : "Stopped midway, may have taken effect: ";

/**
 * With no summary and no inlineSummary, the label is never split, so braces in an unknown tool's
 * name stay as they are.
 */
function fallbackEntry(name: string): ToolLineEntry {
  const copy = toolCopy(`正在执行 ${name}`, `${name} 已完成`, `${name} 执行失败`, `${name} 已取消`);
  return { icon: GenericToolIcon, copy };
}

/**
 * Setting up a service that is already there counts as completed, whichever of the two words or
 * the result says so.
 */
function statusOf(name: string, { status, state, result }: NormalizedToolCall): ToolStatus {
  if (name === WAITING_TOOL) return pickWaitingStatus(status, state, result);
  const hadNothingToDo = name === "mcp_setup" && [status, state].some((word) => isAlreadyInstalled(word, result));
  return hadNothingToDo ? "completed" : normalizeToolStatus(status, state);
}

/**
 * For "tool_action" a key without a known label is shown as it is.
 */
function subjectOf(name: string, entry: ToolLineEntry, args: ToolArguments, result: unknown): string {
  if (name === WAITING_TOOL) return summarizeWaitingAnswers(args, result);
  const summary = entry.summary?.(args) ?? "";
  // The summary of a remote call is the remote tool's key.
  return name === "tool_action" ? (lookupToolDisplayLabel(summary) ?? summary) : summary;
}

/**
 * With no subject the space before the placeholder goes too: "读取文件 {文件名}失败" becomes "读取文件失败", and
 * with a.csv it becomes "读取文件 a.csv失败".
 */
function splitLabel(template: string, subject: string): SplitLabel | undefined {
  const around = splitAtPlaceholder(template);
  if (!around) return undefined;
  return {
    labelPrefix: subject ? around.before : around.before.trimEnd(),
    labelParameter: subject,
    labelParameterHasLeadingSpace: subject !== "" && /\s$/.test(around.before),
    labelSuffix: around.after,
  };
}
