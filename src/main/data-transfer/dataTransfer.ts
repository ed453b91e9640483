import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { IMPORT_NOT_BUILT } from "#shared/dataTransfer/backupImport.ts";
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

/** Backups aren't built yet: no import is ever pending, and picking a file, the first step of one, is refused. */
export function createDataTransfer(): DataTransfer {
  const refuse = () => Promise.reject(new Error(IMPORT_NOT_BUILT));
  return {
    recoverDataTransfer: async () => "none",
    commitDataTransfer: refuse,
    showPendingImportNotice: async () => {},
    markDataTransferAgentHealthy: async () => {},
    onAgentContextFailed: async () => {},
    registerBackupPickerIpc: (ipcRegistry) => void ipcRegistry.handle(IpcChannels.DATA_TRANSFER_PICK_IMPORT, refuse),
    registerDataTransferIpc: () => {},
  };
}
