/*
 * Translates between one-line sketches and tab states, so that a test can write both its start and
 * its expectation as text. `stateOf` goes through the model's own functions for opening, pinning,
 * activating and collapsing instead of assembling the maps by hand, and `sketchOf` reads the
 * result back. Tabs are opened at time 1 unless a request says otherwise.
 */
import { pinTabInState, toggleGroupCollapsedInState } from "./arrangeTabs.ts";
import { activateTabInState } from "./editTabs.ts";
import { type OpenTabRequest, openTabInState } from "./openTabInState.ts";
import {
  EMPTY_TABS_STATE,
  groupTabIds,
  type TabInput,
  type WorkspaceOrigin,
  type WorkspaceTabsState,
} from "./WorkspaceTabsState.ts";

/** The tab's id is also its title and its resource key. */
export function makeTabInput(id: string, fields: Partial<TabInput> = {}): TabInput {
  return { id, kind: "erp", title: id, resourceKey: id, origin: originOf("ai"), ...fields };
}

/**
 * Any name but "ai" becomes an application code, so a tab from "x" lands in the group
 * `business:x`.
 */
export function originOf(group: string): WorkspaceOrigin {
  return group === "ai" ? { type: "ai", entry: "nav" } : { type: "deeplink", appCode: group };
}

export function open(truth: WorkspaceTabsState, input: TabInput, request: Partial<OpenTabRequest> = {}) {
  const outcome = openTabInState({ truth, input, now: 1, activate: true, maxTabs: 256, newTabId: "new", ...request });
  // Throwing here also narrows the type, so callers can read `tab` and `truth` without a check.
  if (outcome.kind === "tab-limit") throw new Error("There is no room for another tab");
  return outcome;
}

/** From a sketch such as "#ai ^a b* #erp- c": groups, one of them collapsed, a pinned tab and the active one. */
export function stateOf(sketch: string): WorkspaceTabsState {
  let state = EMPTY_TABS_STATE;
  let group = "ai";
  // Strips the marks: "^a*" gives "a" and "#erp-" gives "erp".
  const words = sketch.split(" ").map((word) => ({ word, name: word.replace(/\W/g, "") }));
  for (const { word, name } of words) {
    if (word.startsWith("#")) group = name;
    else state = open(state, makeTabInput(name, { origin: originOf(group) }), { activate: false }).truth;
  }
  // The marks wait until all tabs are open. In a single pass "#erp-" would be read before the
  // group's first tab, when there is no group to collapse.
  for (const { word, name } of words) {
    if (word.startsWith("^")) state = pinTabInState(state, name, 1) ?? state;
    if (word.endsWith("*")) state = activateTabInState(state, name, 1);
    if (word.endsWith("-"))
      state = toggleGroupCollapsedInState(state, name === "ai" ? name : `business:${name}`) ?? state;
  }
  return state;
}

/** The way back, with the pinned tabs first. */
export function sketchOf(state: WorkspaceTabsState | null | undefined): string | undefined {
  if (!state) return undefined;
  // Shows the title, not the id, so a changed title is visible in the sketch.
  const tab = (id: string) => `${state.tabsById[id]?.title}${id === state.activeTabId ? "*" : ""}`;
  // Pinned tabs aren't in their group's list, so a group that has no others shows as a bare "#ai".
  const groups = state.groupOrder.flatMap((key) => [
    `#${key.replace("business:", "")}${state.groupsByKey[key]?.manualCollapsed ? "-" : ""}`,
    ...groupTabIds(state, key).map(tab),
  ]);
  return [...state.pinnedTabIds.map((id) => `^${tab(id)}`), ...groups].join(" ");
}
