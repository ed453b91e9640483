import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { IMPORT_NOT_BUILT } from "#shared/dataTransfer/backupImport.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import { showPendingImportNotice } from "./importNotices.ts";
import { ProfileTrial, type ProfileTrialParts } from "./ProfileTrial.ts";

/** What the running application asks of backup export and import. Start-up has settled the last import before. */
export interface DataTransfer {
  /** Learns whether the agent can load an imported profile. */
  profileTrial: ProfileTrial;
  showPendingImportNotice(commitError: unknown): Promise<void>;
  /** At load. */
  registerBackupPickerIpc(ipcRegistry: IpcRegistry): void;
  /** Once the agent runs. */
  registerDataTransferIpc(ipcRegistry: IpcRegistry): void;
}

type DataTransferParts = ProfileTrialParts & Parameters<typeof showPendingImportNotice>[1];

/** Backups aren't built yet: picking a file, the first step of an import, is refused. */
export function createDataTransfer(parts: DataTransferParts): DataTransfer {
  const refuse = () => Promise.reject(new Error(IMPORT_NOT_BUILT));
  return {
    profileTrial: new ProfileTrial(parts),
    showPendingImportNotice: (commitError) => showPendingImportNotice(commitError, parts, parts.userDataDir),
    registerBackupPickerIpc: (ipcRegistry) => void ipcRegistry.handle(IpcChannels.DATA_TRANSFER_PICK_IMPORT, refuse),
    registerDataTransferIpc: () => {},
  };
}
