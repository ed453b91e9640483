/*
 * Does the two jobs of an import that read the archive: a preview that only reports, and a
 * preparation that lays the new profile out. Both go through `openBackup`, so the second unpacks
 * and checks everything again instead of relying on the first. The preview makes and removes its
 * own staging folder, while the preparation leaves both of its folders to the caller, even when it
 * fails.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { Platform } from "@korvane/shell";
import { difference } from "es-toolkit";
import type { BackupPreview } from "#shared/dataTransfer/backupImport.ts";
import type { RendererPreferences } from "#shared/dataTransfer/RendererPreferences.ts";
import { accountIdsIn, countContents } from "../content/archivePaths.ts";
import { collectExportFiles } from "../content/collectExportFiles.ts";
import { transferDirOf } from "../transferJournal.ts";
import { openBackup } from "./openBackup.ts";
import { removeDirWithRetry } from "./removeDirWithRetry.ts";
import { stageBackupImport } from "./stageBackupImport.ts";

interface BackupChoice {
  backupPath: string;
  userDataDir: string;
}

/** Checks the whole backup and tells what it holds. The profile isn't touched. */
export async function previewBackup({ backupPath, userDataDir }: BackupChoice): Promise<BackupPreview> {
  // A random name keeps previews that overlap out of each other's files.
  const stagingDir = join(transferDirOf(userDataDir), "preflight", randomUUID());
  try {
    const { manifest, entries, archiveSha256 } = await openBackup({ backupPath, stagingDir });
    const paths = entries.map(({ path }) => path);
    const accountIds = accountIdsIn(paths);
    // What an export of the present profile would contain, downloads included. If it has accounts
    // a and b and the backup only a, b is reported as missing; if it has no files at all, nothing
    // needs replacing.
    const here = collectExportFiles(userDataDir, { includeDownloads: true }).files.map(({ path }) => path);
    return {
      createdAt: manifest.createdAt,
      appVersion: manifest.appVersion,
      backupSha256: archiveSha256,
      fileCount: entries.length,
      ...countContents(paths),
      accountIds,
      missingAccountIds: difference(accountIdsIn(here), accountIds),
      skippedSymlinkCount: manifest.skippedSymlinks?.length ?? manifest.skippedSymlinkCount ?? 0,
      requiresReplace: here.length > 0,
    };
  } finally {
    await removeDirWithRetry(stagingDir);
  }
}

/** Lays the backup that was previewed out in `incomingDir`. Nothing is decided by that yet. */
export async function prepareImport(
  choice: BackupChoice & { expectedBackupSha256: string; stagingDir: string; incomingDir: string; platform: Platform },
): Promise<RendererPreferences> {
  const { backupPath, stagingDir, expectedBackupSha256: expectedSha256 } = choice;
  // The file may have changed since the preview, so the hash expected by the caller goes along
  // with the reading.
  const backup = await openBackup({ backupPath, stagingDir, expectedSha256 });
  // Takes its files from `stagingDir`, which must therefore stay until this has ended.
  await stageBackupImport(backup, choice);
  return backup.rendererPreferences;
}
