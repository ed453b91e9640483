import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { AppContext } from "@korvane/protocol";
import type { Platform } from "@korvane/shell";
import type { BackupPreview } from "#shared/dataTransfer/backupImport.ts";
import type { RendererPreferences } from "#shared/dataTransfer/RendererPreferences.ts";
import { companyFileAt, countContents, mapArchivePathToProfilePath } from "../content/archivePaths.ts";
import { collectExportFiles } from "../content/collectExportFiles.ts";
import {
  dataTransferJournalPath,
  nextImportPath,
  readDataTransferJournal,
  stagedImportJournal,
  transferDirOf,
  writeDataTransferJournal,
} from "../transferJournal.ts";
import { openBackup } from "./openBackup.ts";
import { removeDirWithRetry } from "./removeDirWithRetry.ts";
import { stageBackupImport } from "./stageBackupImport.ts";

interface BackupChoice {
  backupPath: string;
  userDataDir: string;
}

/** Checks the whole backup and tells what it holds. The profile isn't touched. */
export async function previewBackup({ backupPath, userDataDir }: BackupChoice): Promise<BackupPreview> {
  const stagingDir = join(transferDirOf(userDataDir), "preflight", randomUUID());
  try {
    const { manifest, entries, archiveSha256 } = await openBackup({ backupPath, stagingDir });
    return {
      createdAt: manifest.createdAt,
      appVersion: manifest.appVersion,
      backupSha256: archiveSha256,
      fileCount: entries.length,
      ...countContents(entries.map(({ path }) => path)),
      skippedSymlinkCount: manifest.skippedSymlinks?.length ?? manifest.skippedSymlinkCount ?? 0,
      requiresReplace: collectExportFiles(userDataDir, { includeDownloads: true }).files.length > 0,
    };
  } finally {
    await removeDirWithRetry(stagingDir);
  }
}

/** Stages the backup that was previewed. The next start puts it in the profile's place. */
export async function importBackup(
  choice: BackupChoice & { expectedBackupSha256: string; platform: Platform },
): Promise<{ rendererPreferences: RendererPreferences }> {
  const { backupPath, userDataDir, expectedBackupSha256: expectedSha256, platform } = choice;
  const earlier = await readDataTransferJournal(userDataDir);
  if (earlier?.phase === "commit-pending" || existsSync(nextImportPath(userDataDir))) {
    throw Object.assign(new Error("An import is already pending restart"), { code: "IMPORT_PENDING_RESTART" });
  }
  // One that is in place but hasn't proved itself keeps its journal: that is the way back to the old profile.
  const journalPath = earlier ? nextImportPath(userDataDir) : dataTransferJournalPath(userDataDir);
  const id = randomUUID();
  const journal = stagedImportJournal(userDataDir, id);
  const { incomingDir } = journal;
  const stagingDir = join(transferDirOf(userDataDir), "extracted", id);
  try {
    const backup = await openBackup({ backupPath, stagingDir, expectedSha256 });
    await stageBackupImport(backup, { incomingDir, userDataDir, platform });
    const contexts = contextsOf(backup.entries.map(({ path }) => path));
    await writeDataTransferJournal(userDataDir, { ...journal, contexts }, journalPath);
    return { rendererPreferences: backup.rendererPreferences };
  } catch (error) {
    // The journal may be there, though writing it has failed; without its staging it would lead the next start astray.
    await rm(journalPath, { force: true }).catch(() => {});
    await removeDirWithRetry(incomingDir);
    throw error;
  } finally {
    await removeDirWithRetry(stagingDir);
  }
}

function contextsOf(paths: string[]): AppContext[] {
  const contexts = new Map<string, AppContext>();
  for (const path of paths) {
    const context = companyFileAt(mapArchivePathToProfilePath(path) ?? [])?.context;
    if (context) contexts.set(`${context.accountId}/${context.companyId}`, context);
  }
  return [...contexts.values()];
}
