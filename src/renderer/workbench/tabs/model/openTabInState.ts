/*
 * Opens a page in a new tab, or uses the tab that already holds it. The page key, built from kind
 * and resource key, decides between `createTab` and `reuseTab`; both return the changed state as
 * `truth`. `resolveTabGroup` gives the group for a new tab, and for an open one that is navigated
 * to. Activation comes last and works on the state that either of them returned.
 */
import { toggleGroupCollapsedInState } from "./arrangeTabs.ts";
import { activateTabInState, insertTab, putTab, removeTabsFromState } from "./editTabs.ts";
import { resolveTabGroup, type TabGroupResolution } from "./resolveTabGroup.ts";
import {
  buildPageKey,
  findTabByPageKey,
  type TabInput,
  type WorkspaceTab,
  type WorkspaceTabGroup,
  type WorkspaceTabsState,
} from "./WorkspaceTabsState.ts";

export const MAX_WORKSPACE_TABS = 256;

export interface OpenTabRequest {
  truth: WorkspaceTabsState;
  input: TabInput;
  now: number;
  activate: boolean;
  maxTabs: number;
  newTabId: string;
  /** For a page that is open already: "navigate" also starts it afresh and moves it to its origin's group. */
  reuse?: "activate" | "navigate";
}

type Opened =
  | { kind: "reused"; tab: WorkspaceTab; truth: WorkspaceTabsState }
  | { kind: "created"; tab: WorkspaceTab; resolution: TabGroupResolution; truth: WorkspaceTabsState };

export type OpenTabOutcome = Opened | { kind: "tab-limit" };

export function openTabInState(request: OpenTabRequest): OpenTabOutcome {
  const { truth, input, now, activate, maxTabs } = request;
  const pageKey = buildPageKey(input.kind, input.resourceKey);
  const existing = findTabByPageKey(truth, pageKey);
  // The limit counts only against new tabs. With 256 tabs open and `maxTabs` at 256, a page that
  // has a tab still opens, and a new one is refused.
  if (!existing && Object.keys(truth.tabsById).length >= maxTabs) return { kind: "tab-limit" };
  const opened = existing ? reuseTab(request, existing) : createTab(request, pageKey);
  // Activation writes a new record into `truth`. The `tab` in the outcome is the one from before
  // it, so read `mounted` and `lastActivatedAt` from `truth`.
  return activate ? { ...opened, truth: activateTabInState(opened.truth, opened.tab.id, now) } : opened;
}

/** What opening a page again replaces in its tab, also by nothing. */
export function contentOf({ title, titleKey, icon, payload }: TabInput | WorkspaceTab) {
  return { title, titleKey, icon, payload };
}

function createTab({ truth, input, now, newTabId }: OpenTabRequest, pageKey: string): Opened {
  const resolution = resolveTabGroup(input.origin, truth);
  const tab: WorkspaceTab = {
    id: input.id ?? newTabId,
    kind: input.kind,
    pageKey,
    groupKey: resolution.groupKey,
    ...contentOf(input),
    resourceKey: input.resourceKey,
    pinned: input.pinned ?? false,
    mounted: true,
    lastActivatedAt: now,
    refreshKey: 0,
    createdAt: now,
    updatedAt: now,
  };
  const next = insertTab(truth, tab, newGroup(resolution, now));
  // The group may have been there already, and collapsed. It is expanded even if the new tab isn't
  // activated.
  return { kind: "created", tab, resolution, truth: expandGroup(next, tab.groupKey) };
}

function reuseTab({ truth, input, now, activate, reuse }: OpenTabRequest, existing: WorkspaceTab): Opened {
  const touched = { ...existing, ...contentOf(input), updatedAt: now };
  // Here the tab keeps its group and its `refreshKey`, so its page isn't built anew; only the
  // content is replaced.
  if (reuse !== "navigate") return { kind: "reused", tab: touched, truth: putTab(truth, touched) };

  const resolution = resolveTabGroup(input.origin, truth);
  const { groupKey } = resolution;
  const stays = groupKey === existing.groupKey;
  // The noted neighbours are tabs of the old group and mean nothing in another one.
  const returnAnchor = stays ? existing.returnAnchor : undefined;
  const tab = { ...touched, groupKey, returnAnchor, refreshKey: existing.refreshKey + 1 };
  const next = stays ? putTab(truth, tab) : moveToGroup(truth, tab, newGroup(resolution, now));
  return { kind: "reused", tab, truth: activate ? expandGroup(next, groupKey) : next };
}

/** A pinned tab keeps its place among the pinned ones. */
function moveToGroup(state: WorkspaceTabsState, tab: WorkspaceTab, group: WorkspaceTabGroup): WorkspaceTabsState {
  // Removing the tab first clears it from its old list, and drops the old group if no other tab
  // names it. With a, b, c pinned, moving b this way would leave a, c, b, so the old pinned list
  // is put back. For an unpinned tab that list hasn't changed.
  return { ...insertTab(removeTabsFromState(state, new Set([tab.id])), tab, group), pinnedTabIds: state.pinnedTabIds };
}

function newGroup({ groupKey, source }: TabGroupResolution, now: number): WorkspaceTabGroup {
  return { key: groupKey, source, manualCollapsed: false, createdAt: now };
}

function expandGroup(state: WorkspaceTabsState, groupKey: string): WorkspaceTabsState {
  // The toggle only flips the flag, so it must not run on a group that is already expanded. If the
  // group is missing, the state is returned as it was.
  return (state.groupsByKey[groupKey]?.manualCollapsed && toggleGroupCollapsedInState(state, groupKey)) || state;
}
