/*
 * Keeps, for each account, company and plugin, whether its profile is being read or why that
 * failed. A missing entry means idle, so clearing removes the entry instead of storing a state.
 * Callers outside React use the store's methods, while the hook follows one plugin in the current
 * session scope.
 */
import { omit } from "es-toolkit";
import { create } from "zustand";
import { useSessionScope } from "../../../shell/state/sessionScope.ts";

/** How the reading of a plugin's account goes. */
export type PluginProfileSyncStatus =
  { status: "idle" } | { status: "syncing" } | { status: "failed"; errorMessage: string };

interface PluginSyncStatusStore {
  states: Record<string, PluginProfileSyncStatus>;
  statusOf(accountId: string, companyId: string, pluginName: string): PluginProfileSyncStatus;
  markSyncing(accountId: string, companyId: string, pluginName: string): void;
  markFailed(accountId: string, companyId: string, pluginName: string, errorMessage: string): void;
  /** After a success, and when there is no account any more. */
  clear(accountId: string, companyId: string, pluginName: string): void;
  reset(): void;
}

/**
 * One shared object, because zustand compares what a selector returns by identity; a new object at
 * each read would look like a change.
 */
const IDLE: PluginProfileSyncStatus = { status: "idle" };

export const usePluginSyncStatusStore = create<PluginSyncStatusStore>((set, get) => {
  const put = (key: string, status: PluginProfileSyncStatus) =>
    set(({ states }) => ({ states: { ...states, [key]: status } }));

  return {
    states: {},
    statusOf: (...plugin) => get().states[keyOf(...plugin)] ?? IDLE,
    markSyncing: (...plugin) => put(keyOf(...plugin), { status: "syncing" }),
    markFailed: (accountId, companyId, pluginName, errorMessage) =>
      put(keyOf(accountId, companyId, pluginName), { status: "failed", errorMessage }),
    clear: (...plugin) => set(({ states }) => ({ states: omit(states, [keyOf(...plugin)]) })),
    reset: () => set({ states: {} }),
  };
});

/** In the signed-in company. */
export function usePluginProfileSyncStatus(pluginName: string): PluginProfileSyncStatus {
  const scope = useSessionScope();
  return usePluginSyncStatusStore(({ statusOf }) =>
    scope ? statusOf(scope.accountId, scope.companyId, pluginName) : IDLE,
  );
}

/**
 * JSON quotes each part, so the borders stay clear: ["a","b:c"] and ["a:b","c"] give different
 * keys, where joining with a colon would give the same one.
 */
function keyOf(accountId: string, companyId: string, pluginName: string): string {
  return JSON.stringify([accountId, companyId, pluginName]);
}
