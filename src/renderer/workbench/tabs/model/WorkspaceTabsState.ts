import type { BusinessOrigin, LinkOrigin } from "../../../shell/state/ShellRoute.ts";

export interface WorkspaceTab {
  id: string;
  /** A `WorkspacePageKind`, unless another version of the application stored the tab. */
  kind: string;
  /** Kind and resource key in one: no two tabs have the same. */
  pageKey: string;
  /** "ai", or "business:" and an application's code. A pinned tab keeps its group. */
  groupKey: string;
  title: string;
  /** With it, the title follows the language. */
  titleKey?: string;
  icon?: string;
  resourceKey: string;
  payload?: unknown;
  pinned: boolean;
  /** Its page stays rendered while another tab is in front. */
  mounted: boolean;
  lastActivatedAt: number;
  /** Counts up to build the page anew. */
  refreshKey: number;
  createdAt: number;
  updatedAt: number;
  /** While pinned: the neighbours that it had in its group. */
  returnAnchor?: { leftTabId: string | null; rightTabId: string | null };
}

export type TabGroupSource =
  { kind: "ai" } | { kind: "business"; appCode: string; fallbackName: string; fallbackIcon: string | null };

export interface WorkspaceTabGroup {
  key: string;
  source: TabGroupSource;
  manualCollapsed: boolean;
  createdAt: number;
}

/** Every tab is listed once: among the pinned ones, or in its group. No function changes the state it is given. */
export interface WorkspaceTabsState {
  tabsById: Record<string, WorkspaceTab>;
  groupsByKey: Record<string, WorkspaceTabGroup>;
  groupOrder: string[];
  tabIdsByGroup: Record<string, string[]>;
  pinnedTabIds: string[];
  /** Without one, the home page is shown. */
  activeTabId: string | null;
}

/** Where the wish to open a tab comes from. It decides the tab's group. */
export type WorkspaceOrigin =
  | { type: "ai"; entry: "nav" | "system" | "chat" }
  | { type: "file"; openedBy: "direct-local" | "chat" }
  | BusinessOrigin
  | LinkOrigin;

export interface TabInput
  extends Pick<WorkspaceTab, "kind" | "title" | "titleKey" | "icon" | "resourceKey" | "payload"> {
  origin: WorkspaceOrigin;
  pinned?: boolean;
  id?: string;
}

export type OpenTabResult = { ok: true; tabId: string } | { ok: false; reason: "tab-limit" };

export const EMPTY_TABS_STATE: WorkspaceTabsState = {
  tabsById: {},
  groupsByKey: {},
  groupOrder: [],
  tabIdsByGroup: {},
  pinnedTabIds: [],
  activeTabId: null,
};

export function buildPageKey(kind: string, resourceKey: string): string {
  return `workspace-page:v1:${encodeURIComponent(kind)}:${encodeURIComponent(resourceKey)}`;
}

export function activeTabOf({ tabsById, activeTabId }: WorkspaceTabsState): WorkspaceTab | undefined {
  return activeTabId === null ? undefined : tabsById[activeTabId];
}

export function findTabByPageKey(state: WorkspaceTabsState, pageKey: string): WorkspaceTab | undefined {
  return Object.values(state.tabsById).find((tab) => tab.pageKey === pageKey);
}

/** The unpinned tabs of a group, from left to right. */
export function groupTabIds(state: WorkspaceTabsState, groupKey: string): string[] {
  return state.tabIdsByGroup[groupKey] ?? [];
}

export function listTabIdsInDisplayOrder(state: WorkspaceTabsState): string[] {
  return listTabsInDisplayOrder(state).map(({ id }) => id);
}

export function listTabsInDisplayOrder(state: WorkspaceTabsState): WorkspaceTab[] {
  const ids = new Set(state.pinnedTabIds.concat(...state.groupOrder.map((key) => groupTabIds(state, key))));
  return [...ids].map((id) => state.tabsById[id]).filter((tab) => tab !== undefined);
}
