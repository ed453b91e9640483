import type { IpcRegistry } from "../app/IpcRegistry.ts";
import type { DraftProtections } from "../app/lifecycle/draftProtections.ts";
import type { UserDataPaths } from "../app/userDataPaths.ts";

/** What start-up and the shutdown ask of the updater. */
export interface Updates {
  /**
   * Before the database opens: finds out whether the last launch's update was installed, and holds start-up with a
   * dialog when a mandatory one was not. True when the user wants to try again.
   */
  verifyPendingUpdate(paths: UserDataPaths): Promise<{ pendingImmediateUpdateCheck: boolean }>;
  registerAutoUpdater(options: {
    ipcRegistry: IpcRegistry;
    paths: UserDataPaths;
    withDraftSaveProtectionForUpdate: DraftProtections["withDraftSaveProtectionForUpdate"];
    hasMainWindow(): boolean;
  }): { triggerImmediateCheck?: () => void };
  /** True once the quit that installs an update has begun. */
  isUpdateQuitStarted(): boolean;
  /** A mandatory update that was announced, but neither shown nor installed. */
  getPendingMandatoryUpdateNotice(): { version: string; updateSessionId: string } | null;
}

/** The updater isn't built yet: no update is ever pending, and its channels have no handlers. */
export function createUpdates(): Updates {
  return {
    verifyPendingUpdate: async () => ({ pendingImmediateUpdateCheck: false }),
    registerAutoUpdater: () => ({}),
    isUpdateQuitStarted: () => false,
    getPendingMandatoryUpdateNotice: () => null,
  };
}
