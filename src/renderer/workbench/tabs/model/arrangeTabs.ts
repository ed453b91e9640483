/*
 * Moves tabs and groups about without opening or closing any. Pinning takes a tab out of its
 * group's list and notes its neighbours there; unpinning uses that note to put it back. Reordering
 * moves one id within one list. A null result tells the caller that the step doesn't apply.
 */
import { without } from "es-toolkit";
import { putGroupTabIds, putTab } from "./editTabs.ts";
import { groupTabIds, type WorkspaceTab, type WorkspaceTabsState } from "./WorkspaceTabsState.ts";

type State = WorkspaceTabsState;

export type DropPosition = "before" | "after";

export function pinTabInState(state: State, tabId: string, now: number): State | null {
  const tab = state.tabsById[tabId];
  if (!tab || tab.pinned) return null;
  const siblings = groupTabIds(state, tab.groupKey);
  const index = siblings.indexOf(tabId);
  // In the list a, b, c, pinning b notes a and c; pinning a notes null on the left, since there is
  // nothing at index -1.
  const returnAnchor = { leftTabId: siblings[index - 1] ?? null, rightTabId: siblings[index + 1] ?? null };
  const next = putTab(state, { ...tab, pinned: true, returnAnchor, updatedAt: now });
  return putGroupTabIds(
    { ...next, pinnedTabIds: [...state.pinnedTabIds, tabId] },
    tab.groupKey,
    without(siblings, tabId),
  );
}

export function unpinTabInState(state: State, tabId: string, now: number): State | null {
  const tab = state.tabsById[tabId];
  if (!tab?.pinned) return null;
  const next = putTab(state, { ...tab, pinned: false, returnAnchor: undefined, updatedAt: now });
  // This takes `tab` and not the copy in `next`, which has already lost its `returnAnchor`.
  const siblings = insertAtReturnAnchor(groupTabIds(state, tab.groupKey), tab);
  return putGroupTabIds({ ...next, pinnedTabIds: without(state.pinnedTabIds, tabId) }, tab.groupKey, siblings);
}

/** A tab moves only among its own: the pinned tabs, or those of its group. */
export function reorderTabsInState(
  state: State,
  tabId: string,
  targetId: string,
  position: DropPosition,
): State | null {
  const tab = state.tabsById[tabId];
  const target = state.tabsById[targetId];
  if (!tab || !target || tab.pinned !== target.pinned) return null;
  if (tab.pinned) return { ...state, pinnedTabIds: moveIdInList(state.pinnedTabIds, tabId, targetId, position) };
  if (tab.groupKey !== target.groupKey) return null;
  return putGroupTabIds(state, tab.groupKey, moveIdInList(groupTabIds(state, tab.groupKey), tabId, targetId, position));
}

export function reorderGroupsInState(state: State, groupKey: string, targetKey: string, position: DropPosition): State {
  return { ...state, groupOrder: moveIdInList(state.groupOrder, groupKey, targetKey, position) };
}

export function toggleGroupCollapsedInState(state: State, groupKey: string): State | null {
  const group = state.groupsByKey[groupKey];
  if (!group) return null;
  const toggled = { ...group, manualCollapsed: !group.manualCollapsed };
  return { ...state, groupsByKey: { ...state.groupsByKey, [groupKey]: toggled } };
}

/**
 * The right neighbour is tried first, then the left; if neither is in the group now, the tab goes
 * to the end. If b was noted between a and c, and the list is now a, x, c, it goes in before c.
 */
function insertAtReturnAnchor(tabIds: string[], { id, returnAnchor }: WorkspaceTab): string[] {
  const right = tabIds.indexOf(returnAnchor?.rightTabId ?? "");
  if (right >= 0) return tabIds.toSpliced(right, 0, id);
  const left = tabIds.indexOf(returnAnchor?.leftTabId ?? "");
  return left >= 0 ? tabIds.toSpliced(left + 1, 0, id) : [...tabIds, id];
}

function moveIdInList(ids: string[], id: string, targetId: string, position: DropPosition): string[] {
  if (id === targetId || !ids.includes(id) || !ids.includes(targetId)) return ids;
  const others = without(ids, id);
  // The target's index is looked up after the id is taken out, since that shifts whatever stood
  // behind it. Moving a after c in a, b, c leaves b, c with the target at 1, so a goes in at 2: b,
  // c, a.
  return others.toSpliced(others.indexOf(targetId) + (position === "after" ? 1 : 0), 0, id);
}
