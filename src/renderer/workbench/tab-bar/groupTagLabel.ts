/*
 * Picks a tag's text: the `fallbackName` of a business group, else `AI_TAG_LABEL`, even for an
 * undefined group.
 */
import type { WorkspaceTabGroup } from "../tabs/model/WorkspaceTabsState.ts";

/** The same in every language. */
export const AI_TAG_LABEL = "AI";

export function groupTagLabel(group: WorkspaceTabGroup | undefined): string {
  return group?.source.kind === "business" ? group.source.fallbackName : AI_TAG_LABEL;
}
