import type { RendererPreferences } from "./RendererPreferences.ts";

export interface ExportRequest {
  /** The id of a `BackupPathToken`. */
  backupPathId: string;
  includeDownloads: boolean;
  rendererPreferences: RendererPreferences;
}

/** What an export would hold at this moment. */
export interface ExportEstimate {
  totalBytes: number;
  fileCount: number;
  accountCount: number;
  companyCount: number;
  browserProfileCount: number;
  downloadFileCount: number;
}

export interface ExportResult {
  backupId: string;
  /** Of the archive. */
  sha256: string;
  /** Files that couldn't be read, or failed their check. */
  skippedFileCount: number;
  /** Companies whose chats, and all else that the agent keeps in its store, were among them. */
  skippedCompanyCount: number;
  /** What the links lead to that were left out. */
  skippedLinkTargets: string[];
}
