/** A file that the user has picked. The page never learns its path: the id stands for it. */
export interface BackupPathToken {
  id: string;
  displayName: string;
}

/** What a verified archive holds. */
export interface BackupPreview {
  createdAt: string;
  appVersion: string;
  backupSha256: string;
  fileCount: number;
  accountCount: number;
  accountIds: string[];
  /** Those that have data on this device, but none in the archive. */
  missingAccountIds: string[];
  companyCount: number;
  browserProfileCount: number;
  downloadFileCount: number;
  skippedSymlinkCount: number;
  requiresReplace: boolean;
}
