/*
 * Compares a tab state's maps with its ordered lists and gives a single verdict, without repairing
 * anything.
 */
import { groupTabIds, type WorkspaceTabsState } from "./WorkspaceTabsState.ts";

/** Whether the maps and lists of a state agree with each other. */
export function validateTabsState(state: WorkspaceTabsState): boolean {
  const { tabsById, groupsByKey, groupOrder, tabIdsByGroup, pinnedTabIds, activeTabId } = state;
  const tabs = Object.values(tabsById);
  const tabIds = Object.keys(tabsById);
  // A tab must be in exactly one list, the pinned one or its group's: for "^a b" the joined lists
  // are a and b. The last check then makes sure it is the list that the tab's own `pinned` flag
  // names.
  return (
    listsEachOnce(groupOrder, Object.keys(groupsByKey)) &&
    listsEachOnce(groupOrder, Object.keys(tabIdsByGroup)) &&
    groupOrder.every((key) => groupsByKey[key]?.key === key) &&
    (activeTabId === null || tabIds.includes(activeTabId)) &&
    listsEachOnce(pinnedTabIds.concat(...Object.values(tabIdsByGroup)), tabIds) &&
    new Set(tabs.map(({ pageKey }) => pageKey)).size === tabs.length &&
    Object.entries(tabsById).every(
      ([id, tab]) =>
        tab.id === id &&
        groupOrder.includes(tab.groupKey) &&
        (tab.pinned ? pinnedTabIds : groupTabIds(state, tab.groupKey)).includes(id),
    )
  );
}

/**
 * The keys are distinct, so equal length and full coverage also rule out duplicates: a, a against
 * a, b fails on b.
 */
function listsEachOnce(list: string[], keys: string[]): boolean {
  return list.length === keys.length && keys.every((key) => list.includes(key));
}
