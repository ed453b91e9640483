import { randomUUID } from "node:crypto";
import { constants, existsSync } from "node:fs";
import { access, mkdir, readdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Database } from "@korvane/db";
import { isMissingFileError } from "@korvane/files";
import type { Platform } from "@korvane/shell";
import type { ExportEstimate, ExportResult } from "#shared/dataTransfer/backupExport.ts";
import type { BackupPreview } from "#shared/dataTransfer/backupImport.ts";
import { lackOfRoomBeside } from "#shared/dataTransfer/lackOfRoom.ts";
import type { RendererPreferences } from "#shared/dataTransfer/RendererPreferences.ts";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import { BackupArchiveError } from "./archive/backupManifest.ts";
import { temporaryPathFor } from "./archive/createBackupArchive.ts";
import { parseRendererPreferences } from "./content/parseRendererPreferences.ts";
import { isLackOfRoom, namingFullDisk } from "./export/diskTrouble.ts";
import { noteUnfinishedBackup, removeUnfinishedBackup } from "./export/unfinishedBackup.ts";
import { importBackup } from "./import/importBackup.ts";
import { removeDirWithRetry } from "./import/removeDirWithRetry.ts";
import { PENDING_PREFERENCES_NAME } from "./import/stageBackupImport.ts";
import type { TransferWorker } from "./inTransferWorker.ts";
import type { WithQuiescedRuntime } from "./quiesceRuntime.ts";
import type { RunningBackups } from "./RunningBackups.ts";
import { profilesSetAside, removeProfilesSetAside } from "./replaceProfile.ts";
import { readDataTransferJournal, transferDirOf } from "./transferJournal.ts";

export interface ExportOrder {
  backupPath: string;
  includeDownloads: boolean;
  /** As the page gave them. */
  rendererPreferences: unknown;
  /** Everything is copied. The application runs again, and what is written from now on isn't in the backup. */
  onCopied(): void;
}

/** Backups of the whole profile, and the way back. Whoever calls it sees to the drafts first. */
export interface DataTransferService {
  scanExport(options: { includeDownloads: boolean }): Promise<ExportEstimate>;
  exportData(order: ExportOrder): Promise<ExportResult>;
  preflightImport(backupPath: string): Promise<BackupPreview>;
  /** Takes effect at the next start. Waits for backups that are being made, and ends at once when it is given up. */
  importData(
    backup: { backupPath: string; expectedBackupSha256: string },
    isGivenUp: AbortSignal,
  ): Promise<{ rendererPreferences: RendererPreferences }>;
  readPendingRendererPreferences(): Promise<RendererPreferences | null>;
  acknowledgePendingRendererPreferences(): Promise<void>;
  /** For a quit: ends the backups that are being packed, and leaves nothing of them. */
  stopPacking(): Promise<void>;
}

export interface DataTransferServiceParts {
  userDataDir: string;
  platform: Platform;
  appVersion: string;
  getMainDatabase(): Database | undefined;
  withQuiescedRuntime: WithQuiescedRuntime;
  jobs: TransferWorker;
  backups: Pick<RunningBackups, "allMade">;
  now(): number;
}

export function createDataTransferService(parts: DataTransferServiceParts): DataTransferService {
  const { userDataDir, platform, jobs, backups } = parts;
  const pendingPreferencesPath = join(userDataDir, PENDING_PREFERENCES_NAME);
  const cleanedUp = removeLeftovers(parts);
  const quit = new AbortController();
  const run = async <Result>(work: () => Promise<Result>): Promise<Result> => {
    await cleanedUp;
    try {
      return await work();
    } catch (error) {
      throw namingFullDisk(error);
    }
  };
  /** Another import is what the notice advises after a wrong one, and by then that one's old profile takes room, too. */
  const runImport = <Result>(work: () => Promise<Result>): Promise<Result> =>
    run(work).catch(async (error) => {
      const folders = isLackOfRoom(error) ? await profilesSetAside(userDataDir) : [];
      throw folders.length > 0 ? Object.assign(new Error(lackOfRoomBeside(folders)), { cause: error }) : error;
    });
  return {
    scanExport: ({ includeDownloads }) => run(() => jobs.estimateExport({ userDataDir, includeDownloads })),
    exportData: (order) => run(() => exportData(order, parts, quit.signal)),
    async stopPacking() {
      quit.abort();
      await backups.allMade();
    },
    preflightImport: (backupPath) => runImport(() => jobs.previewBackup({ backupPath, userDataDir })),
    async importData(backup, isGivenUp) {
      await raceWithSignal(Promise.all([backups.allMade(), cleanedUp]), isGivenUp);
      return runImport(() => importBackup({ ...backup, userDataDir, platform }, jobs, isGivenUp));
    },
    async readPendingRendererPreferences() {
      try {
        return parseRendererPreferences(await readFile(pendingPreferencesPath));
      } catch (error) {
        if (isMissingFileError(error)) return null;
        throw error;
      }
    },
    acknowledgePendingRendererPreferences: () => rm(pendingPreferencesPath, { force: true }),
  };
}

async function exportData(
  order: ExportOrder,
  parts: DataTransferServiceParts,
  isQuitting: AbortSignal,
): Promise<ExportResult> {
  const { backupPath, includeDownloads } = order;
  const { userDataDir, appVersion, withQuiescedRuntime, jobs, now } = parts;
  const rendererPreferences = parseRendererPreferences(Buffer.from(JSON.stringify(order.rendererPreferences)));
  await assertFreePlace(backupPath);

  const id = randomUUID();
  const snapshotDir = join(transferDirOf(userDataDir), "export", id);
  const temporaryPath = temporaryPathFor(backupPath, id);
  jobs.warmUp();
  try {
    const snapshot = await withQuiescedRuntime(async () => {
      await mkdir(snapshotDir, { recursive: true, mode: 0o700 });
      await noteUnfinishedBackup(snapshotDir, { backupPath, temporaryPath });
      const mainDatabaseCopy = join(snapshotDir, "korvane.db");
      await copyMainDatabase(parts.getMainDatabase(), mainDatabaseCopy);
      return jobs.takeSnapshot({ userDataDir, includeDownloads, snapshotDir, mainDatabaseCopy });
    });
    order.onCopied();
    const createdAt = new Date(now()).toISOString();
    const archive = { backupPath, temporaryPath, snapshot, rendererPreferences, createdAt, appVersion };
    return await jobs.archiveSnapshot(archive, isQuitting);
  } finally {
    await removeUnfinishedBackup(snapshotDir);
    await removeDirWithRetry(snapshotDir);
  }
}

/** What the user can mend by another choice is said before anything is stopped for it. */
async function assertFreePlace(backupPath: string): Promise<void> {
  if (existsSync(backupPath)) throw new BackupArchiveError("Backup file already exists");
  const folder = dirname(backupPath);
  if (existsSync(folder)) await access(folder, constants.W_OK);
}

async function copyMainDatabase(database: Database | undefined, copyPath: string): Promise<void> {
  if (!database?.open) {
    const code = "MAIN_DATABASE_NOT_OPEN";
    throw Object.assign(new Error("Main database is not available for export"), { code });
  }
  await database.backup(copyPath);
}

/** What a crash in the middle of an export or import has left. A staged import stays as long as its journal. */
async function removeLeftovers({ userDataDir, now }: DataTransferServiceParts): Promise<void> {
  // A journal that can't be read may still be somebody's way back to their data.
  const hasJournal = await readDataTransferJournal(userDataDir).then(Boolean, () => true);
  const exportsDir = join(transferDirOf(userDataDir), "export");
  for (const id of await readdir(exportsDir).catch(() => [])) await removeUnfinishedBackup(join(exportsDir, id));
  const leftovers = ["preflight", "extracted", "export", ...(hasJournal ? [] : ["incoming"])];
  for (const name of leftovers) await removeDirWithRetry(join(transferDirOf(userDataDir), name)).catch(() => {});
  await removeProfilesSetAside({ userDataDir, now: now() }).catch(() => {});
}
