/*
 * Joins the parts of backup export and import for the running application. The picker and the
 * transfer handlers are registered at different times but share one token store, so an id given
 * out by the picker is understood by the later requests. The service comes into being with the
 * transfer handlers, and a quit reaches it through the same variable. A finished import ends in a
 * restart, as it takes effect at the next start.
 */
import type { Shell } from "@korvane/shell";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import type { DraftProtections } from "../app/lifecycle/draftProtections.ts";
import { BackupPathTokens } from "./backupPathTokens.ts";
import { createDataTransferService, type DataTransferService } from "./createDataTransferService.ts";
import { showPendingImportNotice } from "./importNotices.ts";
import type { TransferWorker } from "./inTransferWorker.ts";
import { logDataTransfer } from "./logDataTransfer.ts";
import { ProfileTrial, type ProfileTrialParts } from "./ProfileTrial.ts";
import { createRuntimeQuiescer, type RuntimeParts } from "./quiesceRuntime.ts";
import type { RunningBackups } from "./RunningBackups.ts";
import { registerBackupPickerIpc } from "./registerBackupPickerIpc.ts";
import { registerDataTransferIpc } from "./registerDataTransferIpc.ts";

/** What the running application asks of backup export and import. Start-up has settled the last import before. */
export interface DataTransfer {
  /** Learns whether the agent can load an imported profile. */
  profileTrial: ProfileTrial;
  showPendingImportNotice(commitError: unknown): Promise<void>;
  /** At load. */
  registerBackupPickerIpc(ipcRegistry: IpcRegistry): void;
  /** Once the agent runs. */
  registerDataTransferIpc(ipcRegistry: IpcRegistry): void;
  /** For a quit. */
  stopPacking(): Promise<void>;
}

interface DataTransferParts extends ProfileTrialParts, RuntimeParts {
  shell: Shell;
  /**
   * Both parents declare an agentRef. An interface can't inherit two differing types for one name,
   * so this one asks for a value that satisfies both.
   */
  agentRef: ProfileTrialParts["agentRef"] & RuntimeParts["agentRef"];
  writeGate: ProfileTrialParts["writeGate"];
  drafts: Pick<DraftProtections, "withDraftSaveProtection">;
  backups: RunningBackups;
  transferJobs: TransferWorker;
}

export function createDataTransfer(parts: DataTransferParts): DataTransfer {
  const { shell, userDataDir, args, transferJobs, backups, getMainDatabase, log } = parts;
  const profileTrial = new ProfileTrial(parts);
  const tokens = new BackupPathTokens(Date.now);
  // Stays undefined until registerDataTransferIpc runs.
  let service: DataTransferService | undefined;
  return {
    profileTrial,
    showPendingImportNotice: (commitError) => showPendingImportNotice(commitError, parts, userDataDir),
    registerBackupPickerIpc: (ipcRegistry) => registerBackupPickerIpc(ipcRegistry, shell, tokens, Date.now),
    registerDataTransferIpc(ipcRegistry) {
      // Creating the service also starts the removal of what a crash has left, before any request
      // arrives.
      service = createDataTransferService({
        userDataDir,
        platform: shell.platform,
        appVersion: shell.app.version || "unknown",
        getMainDatabase,
        withQuiescedRuntime: createRuntimeQuiescer(parts),
        jobs: transferJobs,
        backups,
        now: Date.now,
      });
      registerDataTransferIpc(ipcRegistry, {
        service,
        tokens,
        backups,
        withDraftSaveProtection: parts.drafts.withDraftSaveProtection,
        // The answer must leave first: the page tells the user that the import is ready.
        afterImport: () => setImmediate(restart),
        logEvent: (event) => logDataTransfer(log, event),
      });
    },
    // A quit may come before the service exists. Nothing can be packing then, so this resolves at
    // once.
    stopPacking: async () => service?.stopPacking(),
  };

  function restart(): void {
    // The next start is arranged before this one ends, and gets a copy of the same arguments.
    shell.app.relaunch([...args]);
    shell.app.quit();
  }
}
