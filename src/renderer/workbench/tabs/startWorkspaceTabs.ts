import { hasBridge } from "../../shell/hasBridge.ts";
import { openWorkspaceTarget } from "../open/openWorkspaceTarget.ts";
import { countRestoredTabs } from "./countRestoredTabs.ts";
import { TabSnapshotPersistence } from "./TabSnapshotPersistence.ts";

/** For the page's entry, which hands the result to the shell. The tabs live as long as the page, whichever screen it shows. */
export function startWorkspaceTabs() {
  const persistence = hasBridge() ? new TabSnapshotPersistence(window.workspaceAPI) : null;
  return { openWorkspaceTarget, countRestoredTabs, flushTabs: async () => persistence?.flush() };
}
