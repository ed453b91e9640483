import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { flushFolder, isMissingFileError, makePrivateFolder, replaceFile } from "@korvane/files";
import { z } from "@korvane/protocol";

/** What an import replaces of the user-data folder, in this order. It never touches anything else there. */
export const MANAGED_PROFILE_ROOTS = [
  "korvane.db",
  "korvane.db.quorell-link-skipped.txt",
  "app-context.json",
  "app-context.json.quorell-link-skipped.txt",
  "pending-renderer-preferences.json",
  "auth-session.json",
  "korvane",
  "browser-mode/direct-profile",
  "browser-mode/profiles",
  "browser-mode/downloads",
] as const;

export type ManagedRoot = (typeof MANAGED_PROFILE_ROOTS)[number];

const DataTransferPhase = z.enum([
  /** The profile is whole, and what is staged is to be deleted. */
  "prepared",
  /** A whole new profile is staged, and waits for the next start. */
  "commit-pending",
  /** A root of the profile is being moved aside, or back. */
  "old-moved",
  /** A staged root is being moved into the profile. */
  "new-moved",
  "verified",
  /** The new profile is in place, and the agent has yet to load it. */
  "restart-pending",
  /** Earlier versions then waited for the page, and deleted the old profile. */
  "agent-healthy",
  "committed",
]);

export type DataTransferPhase = z.infer<typeof DataTransferPhase>;

const DataTransferJournal = z.object({
  id: z.string().refine(isSafeSegment),
  phase: DataTransferPhase,
  incomingDir: z.string(),
  rollbackDir: z.string(),
  /** The roots that have left the profile for `rollbackDir`, in the order moved. The last may not have left yet. */
  replaced: z.array(z.enum(MANAGED_PROFILE_ROOTS)),
  /** The roots that have come from `incomingDir` into the profile, likewise. */
  introduced: z.array(z.enum(MANAGED_PROFILE_ROOTS)),
});

/** What start-up needs to know to bring back one whole profile, whenever the last launch ended. */
export type DataTransferJournal = z.infer<typeof DataTransferJournal>;

/** Everything that an import keeps between two launches, and staging of all kinds. */
export const transferDirOf = (userDataDir: string) => join(userDataDir, ".data-transfer");
export const dataTransferJournalPath = (userDataDir: string) => join(transferDirOf(userDataDir), "journal.json");
/** The journal of an import that was staged while an earlier one was still on trial. It takes over at the next start. */
export const nextImportPath = (userDataDir: string) => join(transferDirOf(userDataDir), "next-import.json");

/** One folder for each import, with the profile that it has replaced. */
export const replacedProfilesDir = (userDataDir: string) => join(transferDirOf(userDataDir), "rollback");

/** Where a rollback puts the new profile's roots, until the old profile is whole. */
export const failedImportQuarantineDir = (userDataDir: string, { id }: Pick<DataTransferJournal, "id">) =>
  join(transferDirOf(userDataDir), "failed", id);

/** Written last by an import: from then on the next start replaces the profile by what lies in `incomingDir`. */
export function stagedImportJournal(userDataDir: string, id: string): DataTransferJournal {
  return { id, phase: "commit-pending", ...foldersOf(userDataDir, id), replaced: [], introduced: [] };
}

export async function writeDataTransferJournal(
  userDataDir: string,
  journal: DataTransferJournal,
  path = dataTransferJournalPath(userDataDir),
): Promise<void> {
  const content = JSON.stringify(assertDataTransferJournal(userDataDir, journal));
  const folder = transferDirOf(userDataDir);
  makePrivateFolder(folder);
  const temporaryName = `${basename(path)}.${randomUUID()}.partial`;
  await replaceFile(path, content, { mode: 0o600, temporaryName });
  await flushFolder(folder);
}

/** Null when no import is under way. A journal that can't be trusted is an error: the profile may be half replaced. */
export async function readDataTransferJournal(
  userDataDir: string,
  path = dataTransferJournalPath(userDataDir),
): Promise<DataTransferJournal | null> {
  let content: string;
  try {
    content = await readFile(path, "utf8");
  } catch (error) {
    if (isMissingFileError(error)) return null;
    throw error;
  }
  return assertDataTransferJournal(userDataDir, JSON.parse(content));
}

export function assertDataTransferJournal(userDataDir: string, value: unknown): DataTransferJournal {
  const { success, data: journal } = DataTransferJournal.safeParse(value);
  if (!success) throw journalError("DATA_TRANSFER_JOURNAL_INVALID", "Data transfer journal is invalid");
  const { incomingDir, rollbackDir } = foldersOf(userDataDir, journal.id);
  if (journal.incomingDir !== incomingDir || journal.rollbackDir !== rollbackDir) {
    throw journalError("DATA_TRANSFER_JOURNAL_UNSAFE", "Data transfer journal has unsafe paths");
  }
  return journal;
}

function foldersOf(userDataDir: string, id: string) {
  const incomingDir = join(resolve(transferDirOf(userDataDir)), "incoming", id);
  return { incomingDir, rollbackDir: join(resolve(replacedProfilesDir(userDataDir)), id) };
}

function isSafeSegment(id: string): boolean {
  return id !== "" && id !== "." && id !== ".." && !/[/\\]/.test(id);
}

function journalError(code: string, message: string): Error {
  return Object.assign(new Error(message), { code });
}
