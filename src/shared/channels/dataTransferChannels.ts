/*
 * Types the export and import of backups, both of which begin with a picked file. The token's id
 * then stands for that file in the later requests.
 */
import type { ExportEstimate, ExportRequest, ExportResult } from "../dataTransfer/backupExport.ts";
import type { BackupPathToken, BackupPreview } from "../dataTransfer/backupImport.ts";
import type { RendererPreferences } from "../dataTransfer/RendererPreferences.ts";
import type { Request } from "./channelKinds.ts";

/**
 * An import needs the hash that the preflight reported as backupSha256, which ties it to the
 * archive the user was shown. Pending preferences are read and acknowledged by separate requests,
 * so reading alone confirms nothing.
 */
export interface DataTransferChannels {
  "data-transfer:scan-export": Request<[request: { includeDownloads: boolean }], ExportEstimate>;
  "data-transfer:export": Request<[request: ExportRequest], ExportResult>;
  "data-transfer:import": Request<
    [request: { backupPathId: string; expectedBackupSha256: string }],
    { rendererPreferences: RendererPreferences }
  >;
  "data-transfer:preflight-import": Request<[request: { backupPathId: string }], BackupPreview>;
  "data-transfer:get-pending-renderer-preferences": Request<[], RendererPreferences | null>;
  "data-transfer:ack-pending-renderer-preferences": Request;
  "data-transfer:pick-export": Request<[], BackupPathToken | null>;
  "data-transfer:pick-import": Request<[], BackupPathToken | null>;
}
