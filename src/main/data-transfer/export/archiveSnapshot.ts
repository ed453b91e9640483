/*
 * Turns a snapshot's copies into the backup archive and a result that tells what was left out.
 * Database copies are checked first; damaged ones join the files that the snapshot already
 * skipped, and the rest is packed with the renderer's preferences. A damaged main database or
 * trouble with the disk rejects the whole export before packing starts.
 */
import { assertDatabaseIntegrity } from "@korvane/db";
import { partition } from "es-toolkit";
import type { ExportResult } from "#shared/dataTransfer/backupExport.ts";
import type { RendererPreferences } from "#shared/dataTransfer/RendererPreferences.ts";
import { createBackupArchive } from "../archive/createBackupArchive.ts";
import {
  companyFileAt,
  isMainDatabaseEntry,
  isSqliteArchivePath,
  mapArchivePathToProfilePath,
  PREFERENCES_PATH,
} from "../content/archivePaths.ts";
import { isDiskTrouble } from "./diskTrouble.ts";
import type { ProfileSnapshot } from "./takeSnapshot.ts";

export interface ArchiveOrder {
  backupPath: string;
  temporaryPath: string;
  snapshot: ProfileSnapshot;
  rendererPreferences: RendererPreferences;
  createdAt: string;
  appVersion: string;
}

/** Checks the copies and packs them. By now the application runs again. */
export async function archiveSnapshot(order: ArchiveOrder): Promise<ExportResult> {
  const { snapshot, rendererPreferences, ...backup } = order;
  const { entries, skippedSymlinks } = snapshot;
  const [sound, damaged] = partition(
    entries,
    ({ path, source }) => !isSqliteArchivePath(path) || isSound(path, source.path),
  );
  // Unreadable files and damaged databases count alike: two of the first and one of the second
  // give a skippedFileCount of 3.
  const skippedFiles = [...snapshot.skippedFiles, ...damaged.map(({ path }) => path)];
  const preferences = {
    path: PREFERENCES_PATH,
    source: { contents: Buffer.from(JSON.stringify(rendererPreferences)) },
  };
  const created = await createBackupArchive({ ...backup, entries: [...sound, preferences], skippedSymlinks });
  return {
    ...created,
    skippedFileCount: skippedFiles.length,
    skippedCompanyCount: skippedFiles.filter(isCompanyStore).length,
    skippedLinkTargets: skippedSymlinks.map(({ target }) => target),
  };
}

/**
 * A skipped company store counts in both totals. A path that maps to nothing is looked up as an
 * empty list.
 */
const isCompanyStore = (path: string) =>
  companyFileAt(mapArchivePathToProfilePath(path) ?? [])?.path === "store.sqlite";

function isSound(path: string, copyPath: string): boolean {
  try {
    assertDatabaseIntegrity(copyPath);
    return true;
  } catch (error) {
    // Without it, there is no backup.
    if (isMainDatabaseEntry(path) || isDiskTrouble(error)) throw error;
    // Costs the backup this one database; the others are still packed.
    return false;
  }
}
