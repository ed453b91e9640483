/*
 * Turns a stored value of unknown shape into a state that the tab functions can work with.
 * `migrateTabsState` checks the shape first, then adds the fields that aren't stored, turns
 * plugins tabs into an App Store tab and drops home tabs. The result is validated only after these
 * changes, and the active tab is mounted last. If either check fails, the whole state is given up.
 */
import { check, isPlainObject, nonEmptyText, openRecord, taggedBy, textOrNull, z } from "@korvane/protocol";
import { mapValues } from "es-toolkit";
import { putTab, removeTabsFromState } from "./editTabs.ts";
import { validateTabsState } from "./validateTabsState.ts";
import { buildPageKey, type WorkspaceTab, type WorkspaceTabsState } from "./WorkspaceTabsState.ts";

const StoredTab = openRecord({
  id: z.string(),
  kind: z.string(),
  pageKey: nonEmptyText,
  groupKey: nonEmptyText,
  title: z.string(),
  titleKey: z.string().optional(),
  icon: z.string().optional(),
  resourceKey: z.string(),
  payload: z.unknown().optional(),
  pinned: z.boolean(),
  createdAt: z.number(),
  updatedAt: z.number(),
  returnAnchor: openRecord({ leftTabId: textOrNull, rightTabId: textOrNull }).optional(),
});

const StoredGroup = openRecord({
  key: z.string(),
  source: taggedBy("kind", [
    openRecord({ kind: z.literal("ai") }),
    openRecord({
      kind: z.literal("business"),
      appCode: z.string(),
      fallbackName: z.string(),
      fallbackIcon: textOrNull,
    }),
  ]),
  manualCollapsed: z.boolean(),
  createdAt: z.number(),
});

/**
 * A missing field is read as empty, but one wrong entry in a record or list fails the check for
 * the whole state.
 */
const StoredTabsState = openRecord({
  tabsById: z.record(z.string(), StoredTab).default({}),
  groupsByKey: z.record(z.string(), StoredGroup).default({}),
  groupOrder: z.array(z.string()).default([]),
  tabIdsByGroup: z.record(z.string(), z.array(z.string())).default({}),
  pinnedTabIds: z.array(z.string()).default([]),
  activeTabId: textOrNull.default(null),
});
export type StoredTabsState = z.infer<typeof StoredTabsState>;

/** A stored state as this version needs it, with only its active tab mounted. Null when any of it is damaged. */
export function migrateTabsState(stored: unknown): WorkspaceTabsState | null {
  const read = check(StoredTabsState, stored);
  if (!read.ok) return null;
  const tabsById = mapValues(read.value.tabsById, (tab) => ({
    ...tab,
    payload: tab.kind === "appstore-detail" ? renameAppId(tab.payload) : tab.payload,
    mounted: false,
    refreshKey: 0,
    lastActivatedAt: tab.updatedAt,
  }));
  const withAppStore = migratePluginsTabs({ ...read.value, tabsById });
  // Home tabs have no successor: if one was active, `activeTabId` becomes null, and that shows the
  // home page.
  const state = removeTabs(withAppStore, tabsOfKind(withAppStore, "home"), null);
  const active = state.activeTabId !== null && state.tabsById[state.activeTabId];
  if (!validateTabsState(state)) return null;
  return active ? putTab(state, { ...active, mounted: true }) : state;
}

/** Plugins once had a page of their own. Now they are in the App Store. */
function migratePluginsTabs(state: WorkspaceTabsState): WorkspaceTabsState {
  const plugins = tabsOfKind(state, "plugins");
  const [appStore] = tabsOfKind(state, "appstore");
  // An App Store tab that is already there takes over from the plugins tabs, also as the active
  // one.
  if (appStore) return removeTabs(state, plugins, appStore.id);
  // Otherwise one plugins tab is converted, the active one if possible, and keeps its id, group
  // and place. Converting more than one would give several tabs the same `pageKey`.
  const survivor = plugins.find(({ id }) => id === state.activeTabId) ?? plugins[0];
  if (!survivor) return state;
  const next = putTab(state, {
    ...survivor,
    kind: "appstore",
    pageKey: buildPageKey("appstore", "appstore"),
    title: "App Store",
    titleKey: "appstore:title",
    icon: "appstore",
    resourceKey: "appstore",
  });
  // The kind is looked up again in `next`, where the survivor is no longer a plugins tab and so
  // isn't removed.
  return removeTabs(next, tabsOfKind(next, "plugins"), survivor.id);
}

function removeTabs(state: WorkspaceTabsState, tabs: WorkspaceTab[], successorId: string | null): WorkspaceTabsState {
  if (tabs.length === 0) return state;
  // `removeTabsFromState` doesn't touch `activeTabId`, so it is settled here. An active tab that
  // isn't removed stays active.
  const activeTabId = tabs.some(({ id }) => id === state.activeTabId) ? successorId : state.activeTabId;
  return { ...removeTabsFromState(state, new Set(tabs.map(({ id }) => id))), activeTabId };
}

function tabsOfKind(state: WorkspaceTabsState, kind: string): WorkspaceTab[] {
  return Object.values(state.tabsById).filter((tab) => tab.kind === kind);
}

function renameAppId(payload: unknown): unknown {
  // A payload that has a text `appCode` is left as it is. Otherwise { appId: "x", n: 1 } becomes {
  // n: 1, appCode: "x" }, and a payload without a text `appId` is returned unchanged.
  if (!isPlainObject(payload) || typeof payload.appCode === "string") return payload;
  const { appId, ...rest } = payload;
  return typeof appId === "string" ? { ...rest, appCode: appId } : payload;
}
