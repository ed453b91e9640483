import { clamp, sumBy } from "es-toolkit";

/** In pixels. The strip's classes draw what these count. */
export const TAB_STRIP_SIZES = {
  minTabWidth: 80,
  maxTabWidth: 168,
  moreWidth: 32,
  /** Must be left over after a hidden tab has come back, or the strip would flicker at that width. */
  restoreSlack: 4,
  pinnedTabWidth: 42,
  tagTabGap: 4,
  tabDividerGap: 8,
  groupGap: 24,
  pinnedGroupGap: 12,
  moreGap: 12,
  padding: 16,
};

export interface TabStripMetrics {
  availableWidth: number;
  tagWidthOf(groupKey: string): number;
}

export interface StripContent {
  pinnedCount: number;
  /** The groups whose tag is shown. */
  groups: { key: string; tabCount: number }[];
  withMoreButton: boolean;
}

export interface TabStripFit {
  tabWidth: number;
  /** What is left with every tab at its narrowest. Below zero the content doesn't fit. */
  spareWidth: number;
}

export function measureTabStripFit(
  content: StripContent,
  { availableWidth, tagWidthOf }: TabStripMetrics,
): TabStripFit {
  const { pinnedCount, groups, withMoreButton } = content;
  const sizes = TAB_STRIP_SIZES;
  const gapsAround = (tabCount: number) => (tabCount > 0 ? sizes.tagTabGap + (tabCount - 1) * sizes.tabDividerGap : 0);
  let used =
    pinnedCount * sizes.pinnedTabWidth + sumBy(groups, ({ key, tabCount }) => tagWidthOf(key) + gapsAround(tabCount));
  if (groups.length > 0) used += (groups.length - 1) * sizes.groupGap + (pinnedCount > 0 ? sizes.pinnedGroupGap : 0);
  if (withMoreButton) used += sizes.moreWidth + (pinnedCount + groups.length > 0 ? sizes.moreGap : 0);

  const room = availableWidth - used;
  const tabCount = sumBy(groups, (group) => group.tabCount);
  return {
    tabWidth: tabCount > 0 ? clamp(room / tabCount, sizes.minTabWidth, sizes.maxTabWidth) : 0,
    spareWidth: room - tabCount * sizes.minTabWidth,
  };
}
