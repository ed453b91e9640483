/*
 * Converts the tab state to and from the record that is stored for one account and company. On the
 * way out, the fields that only matter to the running window are dropped. On the way in, version
 * and scope must match before `migrateTabsState` checks the state itself and fills those fields in
 * again; a mismatch gives null.
 */
import { isPlainObject } from "@korvane/protocol";
import { mapValues } from "es-toolkit";
import type { SessionScope } from "../../shell/state/sessionScope.ts";
import { migrateTabsState, type StoredTabsState } from "./model/migrateTabsState.ts";
import type { WorkspaceTabsState } from "./model/WorkspaceTabsState.ts";

const TAB_SNAPSHOT_VERSION = 3;

/** What the main process keeps for each account and company. */
export interface WorkspaceTabsSnapshot extends SessionScope {
  version: typeof TAB_SNAPSHOT_VERSION;
  state: StoredTabsState;
  savedAt: number;
}

export function toSnapshot(state: WorkspaceTabsState, scope: SessionScope, now: number): WorkspaceTabsSnapshot {
  const { groupsByKey, groupOrder, tabIdsByGroup, pinnedTabIds, activeTabId } = state;
  // `lastActivatedAt` can be dropped because activating a tab also sets `updatedAt`, from which
  // `migrateTabsState` fills it in.
  const tabsById = mapValues(state.tabsById, ({ mounted, refreshKey, lastActivatedAt, ...stored }) => stored);
  return {
    version: TAB_SNAPSHOT_VERSION,
    accountId: scope.accountId,
    companyId: scope.companyId,
    state: { tabsById, groupsByKey, groupOrder, tabIdsByGroup, pinnedTabIds, activeTabId },
    savedAt: now,
  };
}

/** Null for anything but a sound snapshot of this version and scope. */
export function fromSnapshot(value: unknown, { accountId, companyId }: SessionScope): WorkspaceTabsState | null {
  if (!isPlainObject(value) || value.version !== TAB_SNAPSHOT_VERSION) return null;
  return value.accountId === accountId && value.companyId === companyId ? migrateTabsState(value.state) : null;
}
