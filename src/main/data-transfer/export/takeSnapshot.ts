import { constants, copyFileSync, existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { foldLog } from "@korvane/db";
import { isTransientFileError, retryTransientFileOp } from "@korvane/files";
import type { SkippedSymlink } from "../archive/backupManifest.ts";
import type { BackupEntryInput } from "../archive/createBackupArchive.ts";
import { isMainDatabaseEntry, isSqliteArchivePath } from "../content/archivePaths.ts";
import { collectExportFiles, type ExportFile, type ExportScan } from "../content/collectExportFiles.ts";
import { findSingleMainDatabase } from "../import/openBackup.ts";
import { isDiskTrouble } from "./diskTrouble.ts";

export interface SnapshotOrder {
  userDataDir: string;
  includeDownloads: boolean;
  /** Gets the copies. */
  snapshotDir: string;
  /** Of the open main database, made by its owner. */
  mainDatabaseCopy: string;
}

export interface ProfileSnapshot {
  entries: (BackupEntryInput & { source: { path: string } })[];
  skippedSymlinks: SkippedSymlink[];
  /** The names in the backup of files that could not be read. */
  skippedFiles: string[];
}

/** The agent waits for this, so a file that something holds gets little time to come free. */
const COPY_RETRIES = 3;

/** Copies what a backup takes of a profile that nothing writes to. Only the copying happens in that time. */
export async function takeSnapshot(order: SnapshotOrder): Promise<ProfileSnapshot> {
  const { userDataDir, includeDownloads, snapshotDir, mainDatabaseCopy } = order;
  const { files, skippedSymlinks } = scanWithoutLogs(userDataDir, includeDownloads);
  findSingleMainDatabase(files);

  const folder = join(snapshotDir, "files");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const copies = files.map((file, position) => ({ file, copyPath: join(folder, String(position)) }));
  const missing = await copyAll(copies.filter(({ file }) => !isMainDatabaseEntry(file.path)));
  const entries = copies
    .filter(({ file }) => !missing.has(file))
    .map(({ file: { path, mode }, copyPath }) => {
      return { path, mode, source: { path: isMainDatabaseEntry(path) ? mainDatabaseCopy : copyPath } };
    });
  return { entries, skippedSymlinks, skippedFiles: [...missing].map(({ path }) => path) };
}

/** An agent that was killed leaves its last changes in a log beside the store, where the copy would miss them. */
function scanWithoutLogs(userDataDir: string, includeDownloads: boolean): ExportScan {
  const scan = () => collectExportFiles(userDataDir, { includeDownloads });
  const found = scan();
  const withLog = found.files.filter(({ path, sourcePath }) => {
    return isSqliteArchivePath(path) && !isMainDatabaseEntry(path) && existsSync(`${sourcePath}-wal`);
  });
  for (const { sourcePath } of withLog) {
    try {
      foldLog(sourcePath);
    } catch {
      // What is damaged is found out by its own check, and a full disk by the copying.
    }
  }
  return withLog.length > 0 ? scan() : found;
}

/** Returns the files that could not be read. A full disk is no fault of a file, and fails them all. */
async function copyAll(copies: { file: ExportFile; copyPath: string }[]): Promise<Set<ExportFile>> {
  let left = copies;
  const copyWhatIsLeft = async () => {
    let busy: unknown;
    left = left.filter(({ file, copyPath }) => {
      try {
        // Where the file system can, both share their blocks until one is changed.
        copyFileSync(file.sourcePath, copyPath, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
        return false;
      } catch (error) {
        if (isDiskTrouble(error)) throw error;
        if (isTransientFileError(error)) busy = error;
        return true;
      }
    });
    if (busy) throw busy;
  };
  await retryTransientFileOp(copyWhatIsLeft, COPY_RETRIES).catch((error) => {
    if (!isTransientFileError(error)) throw error;
  });
  return new Set(left.map(({ file }) => file));
}
