import type { IpcRegistry } from "../app/IpcRegistry.ts";

export type TransferRecovery =
  "none" | "pending-commit" | "rolled-back" | "discarded" | "awaiting-finalization" | "committed";

/** What start-up and the agent host ask of backup export and import. */
export interface DataTransfer {
  /** Rolls back or finishes an interrupted import. */
  recoverDataTransfer(options: { userDataDir: string; verifyNewData?: () => boolean }): Promise<TransferRecovery>;
  /** Moves a staged import into place; `verifyNewData` throws to refuse it. */
  commitDataTransfer(options: { userDataDir: string; verifyNewData: () => void }): Promise<void>;
  showPendingImportNotice(commitError: unknown): Promise<void>;
  /** The agent has loaded its context, so an imported profile has proved itself. */
  markDataTransferAgentHealthy(options: { userDataDir: string }): Promise<void>;
  /** Rolls back an imported profile that the agent can't load. */
  onAgentContextFailed(): Promise<void>;
  /** At load. */
  registerBackupPickerIpc(ipcRegistry: IpcRegistry): void;
  /** Once the agent runs. */
  registerDataTransferIpc(ipcRegistry: IpcRegistry): void;
}

/** Backups aren't built yet: no import is ever pending, and their channels have no handlers. */
export function createDataTransfer(): DataTransfer {
  return {
    recoverDataTransfer: async () => "none",
    commitDataTransfer: () => Promise.reject(new Error("Backups can't be imported by this version")),
    showPendingImportNotice: async () => {},
    markDataTransferAgentHealthy: async () => {},
    onAgentContextFailed: async () => {},
    registerBackupPickerIpc: () => {},
    registerDataTransferIpc: () => {},
  };
}
