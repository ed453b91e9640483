import type { BackupPreview, PickedBackupPath } from "../dataTransfer/backupImport.ts";
import type { RendererPreferences } from "../dataTransfer/RendererPreferences.ts";
import type { Request, Unsettled } from "./channelKinds.ts";

export interface DataTransferChannels {
  "data-transfer:scan-export": Request<[request: Unsettled], Unsettled>;
  "data-transfer:export": Request<[request: Unsettled], Unsettled>;
  "data-transfer:import": Request<[request: { backupPathId: string; expectedBackupSha256: string }]>;
  "data-transfer:preflight-import": Request<[request: { backupPathId: string }], BackupPreview>;
  "data-transfer:get-pending-renderer-preferences": Request<[], RendererPreferences | null>;
  "data-transfer:ack-pending-renderer-preferences": Request;
  "data-transfer:pick-export": Request<[], string | null>;
  "data-transfer:pick-import": Request<[], PickedBackupPath | null>;
}
