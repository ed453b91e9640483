import { activeTabOf, groupTabIds, type WorkspaceTabsState } from "../../tabs/model/WorkspaceTabsState.ts";
import { measureTabStripFit, TAB_STRIP_SIZES, type TabStripFit, type TabStripMetrics } from "./measureTabStripFit.ts";

export interface TabSection {
  key: string;
  tabIds: string[];
}

/** Pinned tabs and groups, each from left to right. */
export interface TabListing {
  pinnedIds: string[];
  groups: TabSection[];
}

export interface TabStripLayout {
  /** In the strip. A collapsed group is there without tabs. */
  main: TabListing;
  /** Under "More tabs": whatever can't be reached in the strip. */
  more: TabListing;
  /** The tabs that had to leave the strip, oldest first. They come back from the end. */
  overflowStack: string[];
  /** Shared by the strip's grouped tabs. */
  tabWidth: number;
}

export function computeTabStripLayout(
  state: WorkspaceTabsState,
  metrics: TabStripMetrics,
  previousStack: string[],
): TabStripLayout {
  const strip = new Strip(state, metrics);
  const stack = strip.stillHidden(previousStack);
  for (const id of stack) strip.hiddenTabs.add(id);

  for (const id of stack.reverse()) {
    strip.hiddenTabs.delete(id);
    if (strip.measure().spareWidth >= TAB_STRIP_SIZES.restoreSlack) continue;
    strip.hiddenTabs.add(id);
    break;
  }
  while (strip.measure().spareWidth < 0 && strip.hideOne());

  return {
    main: strip.main(),
    more: strip.more(),
    overflowStack: [...strip.hiddenTabs],
    tabWidth: strip.measure().tabWidth,
  };
}

export function tabIdsOf({ pinnedIds, groups }: TabListing): string[] {
  return pinnedIds.concat(...groups.map(({ tabIds }) => tabIds));
}

/** The content of the strip while it is being fitted. */
class Strip {
  /** In the order in which they left. */
  readonly hiddenTabs = new Set<string>();
  /** Of collapsed groups. An expanded group's tag goes with its last tab. */
  private readonly hiddenTags = new Set<string>();
  private readonly groups: (TabSection & { isCollapsed: boolean })[];

  constructor(
    private readonly state: WorkspaceTabsState,
    private readonly metrics: TabStripMetrics,
  ) {
    this.groups = state.groupOrder
      .map((key) => ({ key, tabIds: groupTabIds(state, key), isCollapsed: this.isCollapsed(key) }))
      .filter(({ tabIds }) => tabIds.length > 0);
  }

  /** The active tab comes back out of turn, unless even pinned tabs had to go. */
  stillHidden(stack: string[]): string[] {
    const tabs = stack
      .flatMap((id) => this.state.tabsById[id] ?? [])
      .filter(({ pinned, groupKey }) => pinned || !this.isCollapsed(groupKey));
    const holdsPinned = tabs.some(({ pinned }) => pinned);
    return tabs.map(({ id }) => id).filter((id) => holdsPinned || id !== this.state.activeTabId);
  }

  main(): TabListing {
    const groups = this.groups.flatMap(({ key, tabIds, isCollapsed }) => {
      if (isCollapsed) return this.hiddenTags.has(key) ? [] : { key, tabIds: [] };
      const shown = tabIds.filter(this.isShown);
      return shown.length > 0 ? { key, tabIds: shown } : [];
    });
    return { pinnedIds: this.state.pinnedTabIds.filter(this.isShown), groups };
  }

  more(): TabListing {
    const hiddenOf = (tabIds: string[]) => tabIds.filter((id) => !this.isShown(id));
    const groups = this.groups
      .map(({ key, tabIds }) => ({ key, tabIds: this.hiddenTags.has(key) ? tabIds : hiddenOf(tabIds) }))
      .filter(({ tabIds }) => tabIds.length > 0);
    return { pinnedIds: hiddenOf(this.state.pinnedTabIds), groups };
  }

  measure(): TabStripFit {
    const { pinnedIds, groups } = this.main();
    const content = {
      pinnedCount: pinnedIds.length,
      groups: groups.map(({ key, tabIds }) => ({ key, tabCount: tabIds.length })),
      withMoreButton: this.hiddenTabs.size > 0 || this.groups.some(({ isCollapsed }) => isCollapsed),
    };
    return measureTabStripFit(content, this.metrics);
  }

  /** Grouped tabs and tags go from the right, then what stands for the active tab, then pinned tabs. */
  hideOne(): boolean {
    const { pinnedIds, groups } = this.main();
    const active = activeTabOf(this.state);
    const activeKey = active?.pinned ? undefined : active?.groupKey;
    for (const { key, tabIds } of groups.toReversed()) {
      const tabId = tabIds.findLast((id) => id !== active?.id);
      if (tabId !== undefined) return hide(this.hiddenTabs, tabId);
      if (key !== activeKey) return hide(this.hiddenTags, key);
    }
    const lastPinnedId = pinnedIds.at(-1);
    if (lastPinnedId === undefined) return false;
    const [activeGroup] = groups;
    if (!activeGroup) return hide(this.hiddenTabs, lastPinnedId);
    const [activeId] = activeGroup.tabIds;
    return activeId === undefined ? hide(this.hiddenTags, activeGroup.key) : hide(this.hiddenTabs, activeId);
  }

  private readonly isShown = (tabId: string) => !this.hiddenTabs.has(tabId);

  private isCollapsed(groupKey: string): boolean {
    return this.state.groupsByKey[groupKey]?.manualCollapsed === true;
  }
}

function hide(hidden: Set<string>, id: string): true {
  hidden.add(id);
  return true;
}
