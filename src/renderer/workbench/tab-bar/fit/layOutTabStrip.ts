import { isEqual } from "es-toolkit";
import type { WorkspaceTabsState } from "../../tabs/model/WorkspaceTabsState.ts";
import { computeTabStripLayout, type TabStripLayout, tabIdsOf } from "./computeTabStripLayout.ts";
import { TAB_STRIP_SIZES, type TabStripMetrics } from "./measureTabStripFit.ts";

export interface PaddedStripLayout extends TabStripLayout {
  paddingLeft: number;
  paddingRight: number;
  /** The overflow stack holds only for this order. */
  groupOrder: string[];
}

/** Pinned tabs take the place of the left padding, and the "More tabs" button that of the right one. */
export function layOutTabStrip(
  state: WorkspaceTabsState,
  stripWidth: number,
  tagWidthOf: TabStripMetrics["tagWidthOf"],
  previous?: PaddedStripLayout,
): PaddedStripLayout {
  const { groupOrder, pinnedTabIds } = state;
  const stack = previous && isEqual(previous.groupOrder, groupOrder) ? previous.overflowStack : [];
  const paddingLeft = pinnedTabIds.length > 0 ? 0 : TAB_STRIP_SIZES.padding;
  const layOut = (paddingRight: number) => {
    const metrics = { availableWidth: stripWidth - paddingLeft - paddingRight, tagWidthOf };
    return { ...computeTabStripLayout(state, metrics, stack), paddingLeft, paddingRight, groupOrder };
  };
  const padded = layOut(TAB_STRIP_SIZES.padding);
  return tabIdsOf(padded.more).length > 0 ? layOut(0) : padded;
}
