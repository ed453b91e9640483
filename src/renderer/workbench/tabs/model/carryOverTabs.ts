import { activateTabInState, insertTab, putTab } from "./editTabs.ts";
import { contentOf } from "./openTabInState.ts";
import {
  activeTabOf,
  findTabByPageKey,
  listTabsInDisplayOrder,
  type WorkspaceTabsState,
} from "./WorkspaceTabsState.ts";

/** The restored tabs, joined by those that were opened while they loaded. What the user looks at stays in front. */
export function carryOverTabs(
  restored: WorkspaceTabsState,
  opened: WorkspaceTabsState,
  now: number,
): WorkspaceTabsState {
  let state = restored;
  for (const tab of listTabsInDisplayOrder(opened)) {
    const twin = findTabByPageKey(state, tab.pageKey);
    const group = opened.groupsByKey[tab.groupKey];
    if (twin) state = putTab(state, { ...twin, ...contentOf(tab), updatedAt: now });
    else if (group) state = insertTab(state, tab, group);
  }
  const inFront = activeTabOf(opened);
  const activeTabId = (inFront && findTabByPageKey(state, inFront.pageKey)?.id) ?? restored.activeTabId;
  return activateTabInState(state, activeTabId, now);
}
