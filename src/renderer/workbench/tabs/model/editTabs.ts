import { omit, pick } from "es-toolkit";
import {
  groupTabIds,
  type WorkspaceTab,
  type WorkspaceTabGroup,
  type WorkspaceTabsState,
} from "./WorkspaceTabsState.ts";

type State = WorkspaceTabsState;

export const MAX_MOUNTED_BACKGROUND_TABS = 63;

/** Changes a tab's record and nothing around it. Null when there is no such tab. */
function touchTab(state: State, tabId: string, changes: Partial<WorkspaceTab>, now: number): State | null {
  const tab = state.tabsById[tabId];
  return tab ? putTab(state, { ...tab, ...changes, updatedAt: now }) : null;
}

export function putTab(state: State, tab: WorkspaceTab): State {
  return { ...state, tabsById: { ...state.tabsById, [tab.id]: tab } };
}

export function putGroupTabIds(state: State, groupKey: string, tabIds: string[]): State {
  return { ...state, tabIdsByGroup: { ...state.tabIdsByGroup, [groupKey]: tabIds } };
}

/** Adds the tab at the end of its zone. `group` is used only when the tab's group is new. */
export function insertTab(state: State, tab: WorkspaceTab, group: WorkspaceTabGroup): State {
  const { groupKey } = tab;
  const next = putTab(state, tab);
  if (!state.groupsByKey[groupKey]) {
    next.groupsByKey = { ...state.groupsByKey, [groupKey]: group };
    next.groupOrder = [...state.groupOrder, groupKey];
  }
  if (tab.pinned) next.pinnedTabIds = [...state.pinnedTabIds, tab.id];
  return putGroupTabIds(next, groupKey, groupTabIds(state, groupKey).concat(tab.pinned ? [] : tab.id));
}

/** Leaves `activeTabId` to the caller. */
export function removeTabsFromState(state: State, tabIds: ReadonlySet<string>): State {
  return pruneEmptyGroups({
    ...state,
    tabsById: omit(state.tabsById, [...tabIds]),
    pinnedTabIds: state.pinnedTabIds.filter((id) => !tabIds.has(id)),
  });
}

/** A group stays for as long as a tab names it, even a pinned one. */
export function pruneEmptyGroups(state: State): State {
  const named = new Set(Object.values(state.tabsById).map(({ groupKey }) => groupKey));
  const groupOrder = state.groupOrder.filter((key) => named.has(key));
  const lists = groupOrder.map((key) => [key, groupTabIds(state, key).filter((id) => state.tabsById[id])]);
  const groupsByKey = pick(state.groupsByKey, groupOrder);
  return { ...state, groupsByKey, groupOrder, tabIdsByGroup: Object.fromEntries(lists) };
}

/** The only step that unmounts pages: those that have not been in front for longest. */
export function activateTabInState(state: State, tabId: string | null, now: number): State {
  const next = tabId === null ? null : touchTab(state, tabId, { mounted: true, lastActivatedAt: now }, now);
  if (!next) return { ...state, activeTabId: null };
  const stale = Object.values(next.tabsById)
    .filter(({ id, mounted }) => mounted && id !== tabId)
    .sort((a, b) => a.lastActivatedAt - b.lastActivatedAt)
    .slice(0, -MAX_MOUNTED_BACKGROUND_TABS);
  for (const tab of stale) next.tabsById[tab.id] = { ...tab, mounted: false };
  return { ...next, activeTabId: tabId };
}

export function refreshTabInState(state: State, tabId: string, now: number): State | null {
  return touchTab(state, tabId, { refreshKey: (state.tabsById[tabId]?.refreshKey ?? 0) + 1, mounted: true }, now);
}

export function renameTabInState(state: State, tabId: string, title: string, now: number): State | null {
  return touchTab(state, tabId, { title, titleKey: undefined }, now);
}

export function updateTabPayloadInState(state: State, tabId: string, payload: unknown, now: number): State | null {
  return touchTab(state, tabId, { payload }, now);
}
