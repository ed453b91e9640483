import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { Platform } from "@korvane/shell";
import type { RendererPreferences } from "#shared/dataTransfer/RendererPreferences.ts";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import type { TransferWorker } from "../inTransferWorker.ts";
import {
  dataTransferJournalPath,
  nextImportPath,
  readDataTransferJournal,
  stagedImportJournal,
  transferDirOf,
  writeDataTransferJournal,
} from "../transferJournal.ts";
import { removeDirWithRetry } from "./removeDirWithRetry.ts";

interface ImportOrder {
  backupPath: string;
  expectedBackupSha256: string;
  userDataDir: string;
  platform: Platform;
}

/** Stages the backup that was previewed. The next start puts it in the profile's place. Given up, it ends at once. */
export async function importBackup(
  order: ImportOrder,
  jobs: Pick<TransferWorker, "prepareImport">,
  isGivenUp: AbortSignal,
): Promise<{ rendererPreferences: RendererPreferences }> {
  const { userDataDir } = order;
  const earlier = await readDataTransferJournal(userDataDir);
  if (earlier?.phase === "commit-pending" || existsSync(nextImportPath(userDataDir))) {
    throw Object.assign(new Error("An import is already pending restart"), { code: "IMPORT_PENDING_RESTART" });
  }
  // One that is in place but hasn't proved itself keeps its journal: that is the way back to the old profile.
  const journalPath = earlier ? nextImportPath(userDataDir) : dataTransferJournalPath(userDataDir);
  const journal = stagedImportJournal(userDataDir, randomUUID());
  const { id, incomingDir } = journal;
  const stagingDir = join(transferDirOf(userDataDir), "extracted", id);
  const preparing = jobs.prepareImport({ ...order, stagingDir, incomingDir }, isGivenUp);
  /** Nobody who wants it to end waits for that. */
  async function removeOnceOver(folder: string): Promise<void> {
    const removal = Promise.allSettled([preparing]).then(() => removeDirWithRetry(folder));
    if (isGivenUp.aborted) removal.catch(() => {});
    else await removal;
  }
  try {
    const rendererPreferences = await raceWithSignal(preparing, isGivenUp);
    await writeDataTransferJournal(userDataDir, journal, journalPath);
    return { rendererPreferences };
  } catch (error) {
    // The journal may be there, though writing it has failed; without its staging it would lead the next start astray.
    await rm(journalPath, { force: true }).catch(() => {});
    await removeOnceOver(incomingDir);
    throw error;
  } finally {
    await removeOnceOver(stagingDir);
  }
}
