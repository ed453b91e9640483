/*
 * Holds the window's tabs in one zustand store and connects the pure functions of `./model` with
 * what the user does. An action passes the current state to a model function, `write` stores the
 * result together with the view flags, and telemetry follows once the state is in place. When the
 * company changes, `reset` empties the store and `hydrateSession` then brings stored tabs back.
 * React reads through the hooks at the end, other code through `workspaceTabs`.
 */
import { create } from "zustand";
import type { SessionScope } from "../../shell/state/sessionScope.ts";
import {
  type DropPosition,
  pinTabInState,
  reorderGroupsInState,
  reorderTabsInState,
  toggleGroupCollapsedInState,
  unpinTabInState,
} from "./model/arrangeTabs.ts";
import { carryOverTabs } from "./model/carryOverTabs.ts";
import {
  type ClosedTabs,
  closeGroupInState,
  closeOtherTabsInGroupInState,
  closeOtherTabsInState,
  closeTabInState,
} from "./model/closeTabs.ts";
import { activateTabInState, refreshTabInState, renameTabInState, updateTabPayloadInState } from "./model/editTabs.ts";
import { MAX_WORKSPACE_TABS, type OpenTabRequest, openTabInState } from "./model/openTabInState.ts";
import {
  activeTabOf,
  EMPTY_TABS_STATE,
  listTabsInDisplayOrder,
  type OpenTabResult,
  type TabInput,
  type WorkspaceTab,
  type WorkspaceTabsState,
} from "./model/WorkspaceTabsState.ts";
import {
  type TabCloseSource,
  type TabSource,
  trackGroupResolutionDiagnostic,
  trackTabClose,
  trackTabOpen,
  trackTabView,
} from "./tabAnalytics.ts";
import { fromSnapshot, toSnapshot, type WorkspaceTabsSnapshot } from "./WorkspaceTabsSnapshot.ts";

export interface OpenTabOptions extends Partial<Pick<OpenTabRequest, "activate" | "reuse">> {
  telemetrySource?: TabSource;
}

interface ViewFlags {
  /** The signed-in company's stored tabs are back, or couldn't be read. False from the moment the company changes. */
  hydrated: boolean;
  overflowOpen: boolean;
  /**
   * Opening either context menu closes the other one and the overflow list. `setOverflowOpen`
   * leaves both as they are.
   */
  contextMenuTabId: string | null;
  contextMenuGroupKey: string | null;
  /** The user asked for the home page while tabs stay open. */
  homeFallbackVisible: boolean;
}

/**
 * The store is itself a tab state, which is why actions can hand `get()` straight to the model.
 */
export interface WorkspaceTabsStore extends WorkspaceTabsState, ViewFlags {
  /** In display order. A new list exactly when the tab state has changed. */
  tabs: WorkspaceTab[];
  /** Shows no toast at the limit: pages use the openers in `../open`, which do. */
  openTab(input: TabInput, options?: OpenTabOptions): OpenTabResult;
  activateTab(tabId: string): void;
  showHomeFallback(): void;
  closeTab(tabId: string, source?: TabCloseSource): void;
  closeOtherTabs(tabId: string, source?: TabCloseSource): void;
  closeOtherTabsInGroup(tabId: string, source?: TabCloseSource): void;
  closeGroup(groupKey: string, source?: TabCloseSource): void;
  toggleGroupCollapsed(groupKey: string): void;
  pinTab(tabId: string): void;
  unpinTab(tabId: string): void;
  reorderTabs(tabId: string, targetId: string, position?: DropPosition): void;
  reorderGroups(groupKey: string, targetKey: string, position?: DropPosition): void;
  refreshTab(tabId: string): void;
  updateTabTitle(tabId: string, title: string): void;
  updateTabPayload(tabId: string, payload: unknown): void;
  setOverflowOpen(open: boolean): void;
  openContextMenu(tabId: string): void;
  closeContextMenu(): void;
  openGroupContextMenu(groupKey: string): void;
  closeGroupContextMenu(): void;
  /** Forgets the tabs of the company before. */
  reset(flags: { hydrated: boolean }): void;
  /** Brings back a stored snapshot, beside the tabs opened since `reset`. True when the snapshot could be used. */
  hydrateSession(snapshot: unknown, scope: SessionScope): boolean;
  exportSnapshot(scope: SessionScope): WorkspaceTabsSnapshot;
}

/**
 * Three steps, each including the one before: no context menu, no menu at all, and no home page in
 * front of the tabs either.
 */
const NO_CONTEXT_MENU = { contextMenuTabId: null, contextMenuGroupKey: null };
const NO_MENU = { ...NO_CONTEXT_MENU, overflowOpen: false };
const AT_REST = { ...NO_MENU, homeFallbackVisible: false };

export const useWorkspaceTabsStore = create<WorkspaceTabsStore>((set, get) => {
  // Null from a model function means that nothing changed. The flags are then not applied either,
  // and nobody is notified. Tab changes must go through here, or `tabs` would fall behind the
  // maps. The flags are spread last, so they win over those that a state taken from `get()` brings
  // along.
  function write(state: WorkspaceTabsState | null, flags?: Partial<ViewFlags>): void {
    if (state) set({ ...state, tabs: listTabsInDisplayOrder(state), ...flags });
  }

  function writeClosed(closed: ClosedTabs | null, source: TabCloseSource, flags: Partial<ViewFlags> = NO_MENU): void {
    if (!closed) return;
    // Read before the write, which may already move the front to another tab. Afterwards no closed
    // tab would count as having been active.
    const { activeTabId } = get();
    write(closed.truth, flags);
    for (const tab of closed.removed) trackTabClose(tab, source, tab.id === activeTabId);
  }

  return {
    ...EMPTY_TABS_STATE,
    ...AT_REST,
    tabs: [],
    hydrated: false,

    openTab(input, { activate = true, telemetrySource = "system", reuse } = {}) {
      const request = { truth: get(), input, now: Date.now(), activate, reuse };
      const outcome = openTabInState({ ...request, maxTabs: MAX_WORKSPACE_TABS, newTabId: crypto.randomUUID() });
      // Returns before any write, so a refused tab leaves the store and its menus untouched.
      if (outcome.kind === "tab-limit") return { ok: false, reason: "tab-limit" };
      const { tab, truth } = outcome;
      // A tab opened in front takes the home page away. One opened in the background leaves the
      // page as it is, shown or not.
      const homeFallbackVisible = get().homeFallbackVisible && !activate;
      if (outcome.kind === "created") {
        write(truth, { homeFallbackVisible, overflowOpen: false });
        trackGroupResolutionDiagnostic(outcome.resolution, input.origin);
        trackTabOpen(tab, telemetrySource);
        if (activate) trackTabView(tab, "open_new", telemetrySource);
      } else {
        write(truth, { homeFallbackVisible });
        // Sent even if the tab was in front already, unlike in `activateTab`.
        if (activate) trackTabView(tab, "open_existing");
      }
      return { ok: true, tabId: tab.id };
    },
    activateTab(tabId) {
      const tab = get().tabsById[tabId];
      // An unknown tab, or the one already in front, causes neither a write nor a view event.
      if (!tab || tabId === get().activeTabId) return;
      write(activateTabInState(get(), tabId, Date.now()), AT_REST);
      trackTabView(tab, "switch");
    },
    showHomeFallback() {
      if (get().homeFallbackVisible && get().activeTabId === null) return;
      // With no active tab, a click on the tab that was in front before gets past the check in
      // `activateTab` and brings it back.
      write({ ...get(), activeTabId: null }, { ...NO_MENU, homeFallbackVisible: true });
    },
    closeTab(tabId, source = "system") {
      // The tab's own menu goes with it, but a menu open on another tab stays. The overflow list
      // isn't touched in either case.
      const flags = get().contextMenuTabId === tabId ? NO_CONTEXT_MENU : { contextMenuGroupKey: null };
      writeClosed(closeTabInState(get(), tabId, Date.now()), source, flags);
    },
    // The kept tab comes to the front, also of the home page.
    closeOtherTabs: (tabId, source = "close_others") =>
      writeClosed(closeOtherTabsInState(get(), tabId, Date.now()), source, AT_REST),
    closeOtherTabsInGroup: (tabId, source = "close_others") =>
      writeClosed(closeOtherTabsInGroupInState(get(), tabId, Date.now()), source, AT_REST),
    // Without flags of its own this closes the menus but keeps the home page if it is showing,
    // unlike the two above.
    closeGroup: (groupKey, source = "context_menu") =>
      writeClosed(closeGroupInState(get(), groupKey, Date.now()), source),
    toggleGroupCollapsed: (groupKey) => write(toggleGroupCollapsedInState(get(), groupKey), NO_CONTEXT_MENU),
    pinTab: (tabId) => write(pinTabInState(get(), tabId, Date.now()), NO_CONTEXT_MENU),
    unpinTab: (tabId) => write(unpinTabInState(get(), tabId, Date.now()), NO_CONTEXT_MENU),
    reorderTabs: (tabId, targetId, position = "before") => write(reorderTabsInState(get(), tabId, targetId, position)),
    reorderGroups: (groupKey, targetKey, position = "before") =>
      write(reorderGroupsInState(get(), groupKey, targetKey, position)),
    refreshTab: (tabId) => write(refreshTabInState(get(), tabId, Date.now()), NO_CONTEXT_MENU),
    // Titles and payloads are written without flags, so an open menu survives such a change.
    updateTabTitle: (tabId, title) => write(renameTabInState(get(), tabId, title, Date.now())),
    updateTabPayload: (tabId, payload) => write(updateTabPayloadInState(get(), tabId, payload, Date.now())),

    setOverflowOpen: (overflowOpen) => set({ overflowOpen }),
    openContextMenu: (contextMenuTabId) => set({ ...NO_MENU, contextMenuTabId }),
    closeContextMenu: () => set({ contextMenuTabId: null }),
    openGroupContextMenu: (contextMenuGroupKey) => set({ ...NO_MENU, contextMenuGroupKey }),
    closeGroupContextMenu: () => set({ contextMenuGroupKey: null }),

    // Goes past `writeClosed`, so the forgotten tabs are not reported as closed.
    reset: ({ hydrated }) => write(EMPTY_TABS_STATE, { ...AT_REST, hydrated }),
    hydrateSession(snapshot, scope) {
      const restored = fromSnapshot(snapshot, scope);
      // Runs for an unusable snapshot as well: the tabs opened since `reset` are then carried over
      // to an empty state, and `hydrated` still becomes true.
      write(carryOverTabs(restored ?? EMPTY_TABS_STATE, get(), Date.now()), { ...AT_REST, hydrated: true });
      if (!restored) return false;
      // Goes through the restored tabs, not the merged ones, because those opened since `reset`
      // were reported when they opened.
      for (const tab of listTabsInDisplayOrder(restored)) trackTabOpen(tab, "restore");
      const active = activeTabOf(restored);
      // A tab opened in the meantime may have kept the front. The restored one then isn't on
      // screen, and no view is reported.
      if (active && active.id === get().activeTabId) trackTabView(active, "open_existing", "restore");
      return true;
    },
    exportSnapshot: (scope) => toSnapshot(get(), scope, Date.now()),
  };
});

/**
 * Reads the store without subscribing. The result is a snapshot, so call it again after an action
 * to see the change.
 */
export const workspaceTabs = useWorkspaceTabsStore.getState;

export function useWorkspaceTabs(): WorkspaceTab[] {
  return useWorkspaceTabsStore(({ tabs }) => tabs);
}

export function useActiveTabId(): string | null {
  return useWorkspaceTabsStore(({ activeTabId }) => activeTabId);
}

/**
 * Selects only the kind, so a new title or payload of the active tab doesn't render the caller
 * again.
 */
export function useActiveTabKind(): string | null {
  return useWorkspaceTabsStore((state) => activeTabOf(state)?.kind ?? null);
}
