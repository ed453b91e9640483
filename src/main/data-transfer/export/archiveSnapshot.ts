import { assertDatabaseIntegrity } from "@korvane/db";
import type { ExportResult } from "#shared/dataTransfer/backupExport.ts";
import type { RendererPreferences } from "#shared/dataTransfer/RendererPreferences.ts";
import { createBackupArchive } from "../archive/createBackupArchive.ts";
import { isMainDatabaseEntry, isSqliteArchivePath, PREFERENCES_PATH } from "../content/archivePaths.ts";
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
  const { entries, skippedSymlinks, skippedFileCount } = snapshot;
  const sound = entries.filter(({ path, source }) => !isSqliteArchivePath(path) || isSound(path, source.path));
  const preferences = {
    path: PREFERENCES_PATH,
    source: { contents: Buffer.from(JSON.stringify(rendererPreferences)) },
  };
  const created = await createBackupArchive({ ...backup, entries: [...sound, preferences], skippedSymlinks });
  return {
    ...created,
    skippedFileCount: skippedFileCount + entries.length - sound.length,
    skippedLinkTargets: skippedSymlinks.map(({ target }) => target),
  };
}

function isSound(path: string, copyPath: string): boolean {
  try {
    assertDatabaseIntegrity(copyPath);
    return true;
  } catch (error) {
    // Without it, there is no backup.
    if (isMainDatabaseEntry(path) || isDiskTrouble(error)) throw error;
    return false;
  }
}
