/*
 * Finds the entry of an agent-supplied snapshot that fits a tool call and derives icon, copy and
 * label from it. A call first becomes a target key with arguments, then the entry with that key
 * and surface is sought. For a line, a matching rule of the entry may replace the wording for the
 * call's status; for a card, only icon and name are resolved. What is undefined in a result is
 * left to the caller.
 */
import {
  isRemoteTargetKey,
  type PresentationCopy,
  type PresentationSurface,
  type ToolPresentationEntry,
  type ToolPresentationSnapshot,
} from "@korvane/protocol";
import type { Icon } from "@phosphor-icons/react";
import { asRecord } from "#shared/looseRecords.ts";
import { parseToolArguments, type ToolArguments } from "../../runtime/tools/toolArguments.ts";
import { humanizeToolKey, normalizeToolName } from "../../runtime/tools/toolNames.ts";
import type { ToolStatus } from "../../runtime/tools/toolStatus.ts";
import { lookupToolDisplayLabel } from "./catalog/toolDisplayLabels.ts";
import { toolPresentationIcons } from "./catalog/toolPresentationIcons.ts";
import { readArgumentPath, renderToolCopyTemplate } from "./renderToolCopyTemplate.ts";

/** What a call is matched by. For "tool_action" that is the remote tool it runs, with that tool's arguments. */
export interface ToolPresentationTarget {
  targetKey: string;
  arguments: ToolArguments;
}

export interface ToolPresentationMatch {
  entry: ToolPresentationEntry;
  target: ToolPresentationTarget;
}

/** Each field overrides the built-in catalog on its own. */
export interface ToolPresentationResult {
  icon?: Icon;
  copy?: PresentationCopy;
  label?: string;
}

interface PresentedCall {
  name: string;
  args: ToolArguments;
  surface: PresentationSurface;
  status: ToolStatus;
  conditionArguments?: string | null;
}

/** How the agent wants a call shown. A rule can change its words, but never its icon. */
export function resolveToolPresentation(
  snapshot: ToolPresentationSnapshot,
  call: PresentedCall,
): ToolPresentationResult | undefined {
  const plain = findToolPresentationEntry(snapshot, call.name, call.args, call.surface);
  const conditional = conditionMatch(snapshot, call, plain);
  // The first matching rule counts even if it has no text for this status; the plain entry's text
  // is used then.
  const ruleTemplate = conditional && matchingRule(conditional)?.copy[call.status];
  const chosen = ruleTemplate ? conditional : plain;
  if (!chosen) return undefined;

  // The target goes with the chosen match, so a rule's sentence is filled from the condition
  // arguments and a plain one from the call's own.
  const { entry, target } = chosen;
  const template = ruleTemplate ?? entry.copy?.[call.status];
  const displayName = resolveToolDisplayName(entry, target.targetKey);
  const icon = plain && iconOf(plain.entry);
  // Absent fields are left out rather than set to undefined, so spreading this result over
  // defaults doesn't erase them.
  return {
    ...(icon && { icon }),
    ...(plain?.entry.copy && { copy: plain.entry.copy }),
    ...(template && { label: renderToolCopyTemplate(template, target.arguments, displayName, entry.bindings) }),
  };
}

export function resolveToolCardPresentation(
  snapshot: ToolPresentationSnapshot,
  name: string,
  args: ToolArguments,
): { icon?: Icon; displayName?: string } | undefined {
  const match = findToolPresentationEntry(snapshot, name, args, "tool-card");
  if (!match) return undefined;
  const { targetKey } = match.target;
  // Built-in tools get no name here, even if their entry has one.
  const displayName = isRemoteTargetKey(targetKey) ? resolveToolDisplayName(match.entry, targetKey) : undefined;
  return { icon: iconOf(match.entry), displayName };
}

export function findToolPresentationEntry(
  snapshot: ToolPresentationSnapshot,
  name: string,
  args: ToolArguments,
  surface: PresentationSurface,
): ToolPresentationMatch | undefined {
  const target = targetOf(normalizeToolName(name), args);
  // The first entry wins if several share key and surface.
  const entry = snapshot.entries.find((entry) => entry.targetKey === target?.targetKey && entry.surface === surface);
  return entry && target && { entry, target };
}

export function resolveToolDisplayName({ displayName }: ToolPresentationEntry, targetKey: string): string {
  // Uses || so that a blank name, empty after trimming, also falls through to the label lookup and
  // then to the humanized key.
  return displayName?.trim() || lookupToolDisplayLabel(targetKey) || humanizeToolKey(targetKey);
}

function targetOf(name: string, args: ToolArguments): ToolPresentationTarget | undefined {
  // For example, "read" becomes "builtin:read". A tool_action whose toolName isn't a remote key
  // has no target and so matches no entry.
  if (name !== "tool_action") return { targetKey: `builtin:${name}`, arguments: args };
  const { toolName } = args;
  if (typeof toolName !== "string" || !isRemoteTargetKey(toolName)) return undefined;
  return { targetKey: toolName, arguments: asRecord(args.arguments) };
}

function conditionMatch(
  snapshot: ToolPresentationSnapshot,
  { name, surface, conditionArguments }: PresentedCall,
  plain: ToolPresentationMatch | undefined,
): ToolPresentationMatch | undefined {
  // Null switches rules off, while undefined means that the call's own arguments serve for the
  // conditions. A string is parsed and matched anew, since for tool_action the target key itself
  // comes from the arguments.
  if (snapshot.schemaVersion !== 2 || conditionArguments === null) return undefined;
  if (conditionArguments === undefined) return plain;
  return findToolPresentationEntry(snapshot, name, parseToolArguments(conditionArguments), surface);
}

function matchingRule({ entry, target }: ToolPresentationMatch) {
  // Compared strictly, without conversion: a rule for 3 doesn't match "3".
  return entry.rules?.find(({ when }) => readArgumentPath(target.arguments, when.path) === when.equals);
}

function iconOf({ iconKey }: ToolPresentationEntry): Icon | undefined {
  return iconKey && toolPresentationIcons[iconKey];
}
