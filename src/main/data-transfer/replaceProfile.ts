import { lstat, mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { removeSideFiles, SIDE_FILE_SUFFIXES } from "@korvane/db";
import { flushFolder, isMissingFileError, removeFolder, retryTransientFileOp } from "@korvane/files";
import { assertNever } from "#shared/assertNever.ts";
import { removeDirWithRetry } from "./import/removeDirWithRetry.ts";
import { moveRoot, unfinishedMovePath } from "./moveRoot.ts";
import {
  type DataTransferJournal,
  type DataTransferPhase,
  dataTransferJournalPath,
  failedImportQuarantineDir,
  MANAGED_PROFILE_ROOTS,
  type ManagedRoot,
  nextImportPath,
  readDataTransferJournal,
  replacedProfilesDir,
  writeDataTransferJournal,
} from "./transferJournal.ts";

// A profile is replaced root by root, each with one rename, and each announced in the journal. So whenever the process
// ends, the next start knows which roots may have moved, and brings back one whole profile: the old one, or the new.

export type DataTransferRecoveryResult =
  | "none"
  /** The staged import has yet to be committed. */
  | "pending-commit"
  | "rolled-back"
  | "discarded"
  /** The new profile is in place, and the old one is kept until the agent has loaded the new. */
  | "awaiting-finalization"
  | "committed";

/** The notice names them, too. */
const DAYS_SET_ASIDE = 30;
const MAIN_DATABASE: ManagedRoot = "korvane.db";

/** Before the profile is opened: brings it back to one piece after a launch that ended half-way. */
export async function recoverDataTransfer(options: {
  userDataDir: string;
  /** Whether the new profile's database is sound. Without it, a new profile is given up. */
  verifyNewData?: () => boolean | Promise<boolean>;
}): Promise<DataTransferRecoveryResult> {
  const { userDataDir, verifyNewData } = options;
  const journal = await readDataTransferJournal(userDataDir);
  if (!journal) return "none";
  const { phase } = journal;
  switch (phase) {
    case "commit-pending":
      return "pending-commit";
    case "committed":
      await discardWhatCanBe(userDataDir, journal);
      return "committed";
    case "prepared":
      if (journal.replaced.length > 0 || journal.introduced.length > 0) return rollBack();
      await discardWhatCanBe(userDataDir, journal);
      return "discarded";
    case "old-moved":
      return rollBack();
    // Somebody works in the new profile.
    case "agent-healthy":
      return "awaiting-finalization";
    case "new-moved":
    case "verified":
    case "restart-pending": {
      if (phase === "new-moved" && !(await isCompletelyMoved(userDataDir, journal))) return rollBack();
      if (!(await verifyNewData?.())) return rollBack();
      if (phase === "new-moved" || phase === "verified") await enter("restart-pending", userDataDir, journal);
      return "awaiting-finalization";
    }
    default:
      return assertNever(phase);
  }

  async function rollBack() {
    await rollBackDataTransfer(userDataDir, journal as DataTransferJournal);
    return "rolled-back" as const;
  }
}

/**
 * Before all else at a start: an import that was made while an earlier one was on trial takes that one's place. It goes
 * out from the profile that was kept, so that a failure leads back to the data from before both.
 */
export async function takeUpNextImport({ userDataDir }: { userDataDir: string }): Promise<void> {
  const path = nextImportPath(userDataDir);
  // Nothing has been moved for it yet. If its journal can't be read, the earlier import goes on as if alone.
  const next = await readDataTransferJournal(userDataDir, path).catch(() => rm(path, { force: true }));
  if (!next) return;
  const journal = await readDataTransferJournal(userDataDir);
  if (journal && journal.id !== next.id) {
    const isWhole = ["prepared", "commit-pending", "committed"].includes(journal.phase);
    if (journal.phase === "agent-healthy") await setReplacedProfileAside(userDataDir, journal);
    else if (isWhole) await discardWhatCanBe(userDataDir, await forgetMoves(userDataDir, journal));
    else await rollBackDataTransfer(userDataDir, journal);
  }
  await rename(path, dataTransferJournalPath(userDataDir));
  await flushFolder(dirname(path));
}

/**
 * Moves a staged import into place. If anything fails, the profile is the old one again, the import stays staged, and
 * the failure is thrown. False when no import is staged.
 */
export async function commitDataTransfer(options: {
  userDataDir: string;
  /** Throws to refuse the new profile. */
  verifyNewData: () => void | Promise<void>;
}): Promise<boolean> {
  const { userDataDir, verifyNewData } = options;
  const staged = await readDataTransferJournal(userDataDir);
  if (staged?.phase !== "commit-pending") return false;
  // A log without its database would be played into the new one.
  const database = join(userDataDir, MAIN_DATABASE);
  if (!(await pathExists(database))) removeSideFiles(database);

  let journal = staged;
  try {
    for (const root of MANAGED_PROFILE_ROOTS) {
      const { current, incoming, old } = placesOf(root, userDataDir, journal);
      // On a disk that is missing, what is there must not pass for new when a later start finds it.
      await mkdir(dirname(current), { recursive: true, mode: 0o700 });
      if (await pathExists(current)) {
        journal = await enter("old-moved", userDataDir, { ...journal, replaced: [...journal.replaced, root] });
        if (root === MAIN_DATABASE) await moveSideFiles(current, old);
        await moveRoot(current, old);
      }
      if (await pathExists(incoming)) {
        journal = await enter("new-moved", userDataDir, { ...journal, introduced: [...journal.introduced, root] });
        await moveRoot(incoming, current);
      }
    }
    await verifyNewData();
    journal = await enter("verified", userDataDir, journal);
    await enter("restart-pending", userDataDir, journal);
    return true;
  } catch (error) {
    await undoDataTransferCommit(userDataDir, journal);
    throw error;
  }
}

/** Back to the staged import. A crash in the middle leads to a rollback, since the first step says "old-moved". */
async function undoDataTransferCommit(userDataDir: string, journal: DataTransferJournal): Promise<void> {
  await enter("old-moved", userDataDir, journal);
  for (const root of journal.introduced.toReversed()) {
    const { current, incoming } = placesOf(root, userDataDir, journal);
    if (!(await pathExists(current))) continue;
    if (root === MAIN_DATABASE) removeSideFiles(current);
    await moveToFreePlace(current, incoming, "Incoming import data already contains a managed root");
  }
  for (const root of journal.replaced.toReversed()) {
    const { current, old } = placesOf(root, userDataDir, journal);
    if (await pathExists(old)) {
      await moveToFreePlace(old, current, "Current profile already contains a managed root");
    }
    if (root === MAIN_DATABASE) await moveSideFiles(old, current);
  }
  await enter("commit-pending", userDataDir, { ...journal, replaced: [], introduced: [] });
}

/** Gives up the new profile for the old one. What the application has made since the import goes with the new. */
async function rollBackDataTransfer(userDataDir: string, journal: DataTransferJournal): Promise<void> {
  await enter("old-moved", userDataDir, journal);
  for (const root of MANAGED_PROFILE_ROOTS.toReversed()) {
    const { current, old, quarantine } = placesOf(root, userDataDir, journal);
    const hasOld = await pathExists(old);
    // Any other root was never replaced, or is back already.
    const isNew = hasOld || (journal.introduced.includes(root) && !journal.replaced.includes(root));
    if (isNew) {
      if (root === MAIN_DATABASE) removeSideFiles(current);
      // A crash between two disks may have left a second copy here: of the new root, or already of the old one.
      if (await pathExists(quarantine)) await retryTransientFileOp(() => removeFolder(current));
      else if (await pathExists(current)) await moveRoot(current, quarantine);
      if (hasOld) await moveRoot(old, current);
    }
    // A crash may have come between them and their database.
    if (root === MAIN_DATABASE) await moveSideFiles(old, current);
  }
  // The old profile is whole. What is left to do no longer depends on how it got there.
  await discardWhatCanBe(userDataDir, await forgetMoves(userDataDir, journal));
}

/**
 * The agent has loaded a context on the new profile. From now on somebody works in it, so nothing puts the old one in its
 * place any more, and an import that fails leads back to this one. The backup may have been the wrong file, or an old one,
 * so the replaced profile is set aside for `DAYS_SET_ASIDE`, whatever is in it.
 * Returns where, if anybody had signed in there.
 */
export async function markDataTransferAgentHealthy({ userDataDir }: { userDataDir: string }) {
  // The user has already chosen another backup, which the next start puts in the old profile's place.
  if (await pathExists(nextImportPath(userDataDir))) return undefined;
  const journal = await readDataTransferJournal(userDataDir);
  if (journal?.phase !== "restart-pending" && journal?.phase !== "agent-healthy") return undefined;
  await setReplacedProfileAside(userDataDir, journal);
  const { rollbackDir } = journal;
  return (await pathExists(join(rollbackDir, "korvane/accounts"))) ? rollbackDir : undefined;
}

/** With the journal in its folder, no start knows of it any more. */
function setReplacedProfileAside(userDataDir: string, { rollbackDir }: DataTransferJournal): Promise<void> {
  return moveRoot(dataTransferJournalPath(userDataDir), join(rollbackDir, "journal.json"));
}

/** The folders of those that nothing leads back to any more. */
export async function profilesSetAside(userDataDir: string): Promise<string[]> {
  const onTrial = await readDataTransferJournal(userDataDir);
  const folder = replacedProfilesDir(userDataDir);
  const ids = await readdir(folder).catch(() => []);
  return ids.filter((id) => id !== onTrial?.id).map((id) => join(folder, id));
}

/** So that they don't fill the disk. */
export async function removeProfilesSetAside({
  userDataDir,
  now,
}: {
  userDataDir: string;
  now: number;
}): Promise<void> {
  for (const path of await profilesSetAside(userDataDir)) {
    // The journal was the last to come into it.
    const isOver = now - (await stat(path)).mtimeMs > DAYS_SET_ASIDE * 24 * 60 * 60 * 1000;
    if (isOver) await removeDirWithRetry(path);
  }
}

/** False when there is none. One that has been committed can't be cancelled any more. */
export async function cancelStagedImport({ userDataDir }: { userDataDir: string }): Promise<boolean> {
  const journal = await readDataTransferJournal(userDataDir);
  if (!journal) return false;
  if (journal.phase !== "commit-pending") {
    const code = "IMPORT_NOT_STAGED";
    throw Object.assign(new Error("Only a staged import can be cancelled"), { code });
  }
  await discardDataTransferStaging(userDataDir, await forgetMoves(userDataDir, journal));
  return true;
}

/** "new-moved" stands from the first staged root on; more of them may have been to come, or old ones to go. */
async function isCompletelyMoved(userDataDir: string, journal: DataTransferJournal): Promise<boolean> {
  for (const root of MANAGED_PROFILE_ROOTS) {
    const { current, incoming } = placesOf(root, userDataDir, journal);
    if (await pathExists(incoming)) return false;
    if (!journal.introduced.includes(root) && (await pathExists(current))) return false;
  }
  return true;
}

async function enter(phase: DataTransferPhase, userDataDir: string, journal: DataTransferJournal) {
  const next = { ...journal, phase };
  await writeDataTransferJournal(userDataDir, next);
  return next;
}

/** From here on a crash leads to nothing but deletion. */
function forgetMoves(userDataDir: string, journal: DataTransferJournal): Promise<DataTransferJournal> {
  return enter("prepared", userDataDir, { ...journal, replaced: [], introduced: [] });
}

/** The profile is whole, so start-up goes on. The journal stays, and with it the wish to delete at the next start. */
async function discardWhatCanBe(userDataDir: string, journal: DataTransferJournal): Promise<void> {
  await discardDataTransferStaging(userDataDir, journal).catch(() => {});
}

async function discardDataTransferStaging(userDataDir: string, journal: DataTransferJournal): Promise<void> {
  const folders = [failedImportQuarantineDir(userDataDir, journal), journal.incomingDir, journal.rollbackDir];
  // What a crash has left of a move between two disks.
  folders.push(...MANAGED_PROFILE_ROOTS.map((root) => unfinishedMovePath(join(userDataDir, root))));
  for (const folder of folders) {
    await retryTransientFileOp(() => removeFolder(folder));
  }
  // A large profile takes its time, and the user may have imported another backup meanwhile.
  const current = await readDataTransferJournal(userDataDir);
  if (current?.id === journal.id) await rm(dataTransferJournalPath(userDataDir));
}

function placesOf(root: ManagedRoot, userDataDir: string, journal: DataTransferJournal) {
  return {
    current: join(userDataDir, root),
    incoming: join(journal.incomingDir, root),
    old: join(journal.rollbackDir, root),
    quarantine: join(failedImportQuarantineDir(userDataDir, journal), root),
  };
}

async function moveToFreePlace(from: string, to: string, refusal: string): Promise<void> {
  if (await pathExists(to)) throw Object.assign(new Error(refusal), { code: "MANAGED_ROOT_EXISTS" });
  await moveRoot(from, to);
}

/**
 * After a crash, or damage, the database's latest changes are in its log. Both are moved as they are: the database isn't
 * opened, which a damaged one would refuse.
 */
async function moveSideFiles(database: string, newPlace: string): Promise<void> {
  for (const suffix of SIDE_FILE_SUFFIXES) {
    if (await pathExists(database + suffix)) await moveRoot(database + suffix, newPlace + suffix);
  }
}

async function pathExists(path: string): Promise<boolean> {
  try {
    // A root may be a link to another disk, and stays one even while that is missing.
    await lstat(path);
    return true;
  } catch (error) {
    if (isMissingFileError(error)) return false;
    throw error;
  }
}
