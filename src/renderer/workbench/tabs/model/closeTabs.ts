/*
 * Closes one tab, the others around it, or the unpinned tabs of a group. Each exported close
 * function works out which ids go and which tab should be in front, then leaves the rest to
 * `close`. That picks a successor if the front tab goes too, removes the tabs and activates what
 * is left in front. The removed records are returned beside the new state.
 */
import { without } from "es-toolkit";
import { activateTabInState, removeTabsFromState } from "./editTabs.ts";
import {
  groupTabIds,
  listTabsInDisplayOrder,
  type WorkspaceTab,
  type WorkspaceTabsState,
} from "./WorkspaceTabsState.ts";

type State = WorkspaceTabsState;

export interface ClosedTabs {
  removed: WorkspaceTab[];
  truth: State;
}

export function closeTabInState(state: State, tabId: string, now: number): ClosedTabs | null {
  return state.tabsById[tabId] ? close(state, [tabId], state.activeTabId, now) : null;
}

/** From an unpinned tab, the pinned ones are spared. */
export function closeOtherTabsInState(state: State, tabId: string, now: number): ClosedTabs | null {
  const kept = state.tabsById[tabId];
  if (!kept) return null;
  const others = listTabsInDisplayOrder(state).filter((tab) => tab !== kept && (kept.pinned || !tab.pinned));
  const otherIds = others.map(({ id }) => id);
  return close(state, otherIds, tabId, now);
}

export function closeOtherTabsInGroupInState(state: State, tabId: string, now: number): ClosedTabs | null {
  const kept = state.tabsById[tabId];
  // A pinned tab is refused because its group's list doesn't hold it. The group's other pinned
  // tabs are spared for the same reason.
  return kept && !kept.pinned ? close(state, without(groupTabIds(state, kept.groupKey), tabId), tabId, now) : null;
}

export function closeGroupInState(state: State, groupKey: string, now: number): ClosedTabs | null {
  // This list has no pinned tabs. If one of those still names the group, the group itself stays,
  // with an empty list.
  const tabIds = groupTabIds(state, groupKey);
  return tabIds.length > 0 ? close(state, tabIds, state.activeTabId, now) : null;
}

/** The tab that comes to the front when this one goes: the nearest of its own zone, then of the zones around. */
export function pickNextTab(state: State, tabId: string, excluded: ReadonlySet<string> = new Set()): string | null {
  const tab = state.tabsById[tabId];
  if (!tab) return state.activeTabId;
  const tabsOf = (groupKeys: string[]) => groupKeys.flatMap((key) => groupTabIds(state, key));
  const [left, right] = splitAround(tab.pinned ? state.pinnedTabIds : groupTabIds(state, tab.groupKey), tabId);
  const [earlierGroups, laterGroups] = splitAround(state.groupOrder, tab.groupKey);
  // For a tab in g2 of g1, g2, g3, the tabs of g3 come first, then those of g1 from right to left,
  // and the pinned ones last.
  const beyond = tab.pinned
    ? tabsOf(state.groupOrder)
    : [...tabsOf(laterGroups), ...tabsOf(earlierGroups).reverse(), ...state.pinnedTabIds];
  // In a, b, c, d, closing b tries c, d and then a. `excluded` must name the tabs that go in the
  // same step, or one of them could be picked.
  return [...right, ...left.reverse(), ...beyond].find((id) => !excluded.has(id)) ?? null;
}

/** Afterwards `frontTabId` is active, or its successor if it is among those that go. */
function close(state: State, tabIds: string[], frontTabId: string | null, now: number): ClosedTabs {
  const going = new Set(tabIds);
  // The successor is looked up in the old state, because the new lists no longer show where the
  // closed tab stood.
  const nextTabId = frontTabId !== null && going.has(frontTabId) ? pickNextTab(state, frontTabId, going) : frontTabId;
  return {
    removed: tabIds.flatMap((id) => state.tabsById[id] ?? []),
    truth: activateTabInState(removeTabsFromState(state, going), nextTabId, now),
  };
}

function splitAround(ids: string[], id: string): [before: string[], after: string[]] {
  const index = ids.indexOf(id);
  return [ids.slice(0, index), ids.slice(index + 1)];
}
