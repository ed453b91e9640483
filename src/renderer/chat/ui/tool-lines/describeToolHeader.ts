/*
 * Builds the header of a tool's card from the tool's name and the raw text of its arguments. The
 * snapshot's icon and display name go before the catalog's, while the parameter comes from the
 * catalog's summary alone.
 */
import type { ToolPresentationSnapshot } from "@korvane/protocol";
import type { Icon } from "@phosphor-icons/react";
import { parseToolArguments } from "../../runtime/tools/toolArguments.ts";
import { normalizeToolName } from "../../runtime/tools/toolNames.ts";
import { getToolLineEntry } from "./catalog/toolLineCatalog.ts";
import { resolveToolCardPresentation } from "./toolPresentation.ts";

/** For a tool without an icon or a name here, the replay falls back on `getToolIcon` and `humanizeToolName`. */
export interface ToolHeaderDescriptor {
  name: string;
  icon?: Icon;
  parameter: string;
  displayName?: string;
  /**
   * Tells whether the catalog has a summary function for the tool, not whether it found anything:
   * `parameter` may be empty while this is true.
   */
  hasConfiguredSummary: boolean;
}

export function describeToolHeader(
  toolName: string,
  argumentsText: string | undefined,
  snapshot: ToolPresentationSnapshot,
): ToolHeaderDescriptor {
  // Both lookups get the name as it came; the normalized one is just for the result.
  const entry = getToolLineEntry(toolName);
  const args = parseToolArguments(argumentsText);
  const presented = resolveToolCardPresentation(snapshot, toolName, args);
  return {
    name: normalizeToolName(toolName),
    icon: presented?.icon ?? entry?.icon,
    parameter: entry?.summary?.(args) ?? "",
    displayName: presented?.displayName ?? entry?.displayName,
    hasConfiguredSummary: entry?.summary !== undefined,
  };
}
