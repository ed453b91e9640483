import type { Icon } from "@phosphor-icons/react";
import type { ToolArguments } from "../../../runtime/tools/toolArguments.ts";
import type { Summarizer } from "../arguments/summarizers.ts";
import { splitAtPlaceholder, type ToolCopy } from "./toolCopy.ts";
import type { ToolGroupId } from "./toolLineGroups.ts";

/** How the calls of one tool read in the chat. */
export interface ToolLineEntry {
  icon: Icon;
  copy: ToolCopy;
  groupId?: ToolGroupId;
  joinsGroup?: boolean;
  summary?: Summarizer;
  /** The summary stands at the sentence's placeholder instead of after the sentence. */
  inlineSummary?: boolean;
  displayName?: string;
  /** For a call whose summary is empty. */
  fallbackCopy?: ToolCopy;
  /** Sentences for this very call; without any, the usual ones hold. */
  copyFor?: (args: ToolArguments, statusWord: string | undefined, result: unknown) => ToolCopy | undefined;
}

export function toolLine(icon: Icon, copy: ToolCopy, summary?: Summarizer): ToolLineEntry {
  return { icon, copy, summary, inlineSummary: splitAtPlaceholder(copy.running) !== undefined };
}

/** Makes the lines of one group. */
export function linesOfGroup(groupId: ToolGroupId): typeof toolLine {
  return (...line) => ({ ...toolLine(...line), groupId, joinsGroup: true });
}
