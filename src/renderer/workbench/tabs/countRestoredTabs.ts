/*
 * Reads the number of open tabs from the store, at once if it is hydrated, otherwise on the first
 * change that makes it so.
 */
import { useWorkspaceTabsStore, workspaceTabs } from "./useWorkspaceTabsStore.ts";

/** Resolves once the stored tabs are back. */
export function countRestoredTabs(): Promise<number> {
  if (workspaceTabs().hydrated) return Promise.resolve(workspaceTabs().tabs.length);
  return new Promise((resolve) => {
    const stop = useWorkspaceTabsStore.subscribe(({ hydrated, tabs }) => {
      if (!hydrated) return;
      stop();
      resolve(tabs.length);
    });
  });
}
