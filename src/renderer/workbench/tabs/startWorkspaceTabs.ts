import { hasBridge } from "../../shell/hasBridge.ts";
import { fillShellSlots } from "../../shell/slots/shellSlots.ts";
import { openWorkspaceTarget } from "../open/openWorkspaceTarget.ts";
import { countRestoredTabs } from "./countRestoredTabs.ts";
import { TabSnapshotPersistence } from "./TabSnapshotPersistence.ts";

/** For the page's entry. The tabs live as long as the page, whichever screen it shows. */
export function startWorkspaceTabs(): void {
  if (!hasBridge()) return;
  const { flush } = new TabSnapshotPersistence(window.workspaceAPI);
  fillShellSlots({ openWorkspaceTarget, countRestoredTabs, flushTabs: flush });
}
