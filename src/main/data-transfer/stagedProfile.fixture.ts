import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { closeDatabase, createDatabase } from "@korvane/db";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { settleInterruptedImport } from "../app/bootstrap/settleInterruptedImport.ts";
import { resolveUserDataPaths } from "../app/userDataPaths.ts";
import { assertSoundMainDatabase, openMainDatabase } from "../storage/mainDatabase.ts";
import { MANAGED_PROFILE_ROOTS, stagedImportJournal, writeDataTransferJournal } from "./transferJournal.ts";

type Owner = "old" | "new";

/** The staged profile lacks some of the old one's roots, and brings others. */
const FILES: Record<Owner, string[]> = {
  old: [
    "app-context.json",
    "auth-session.json",
    "korvane/korvane.json",
    "korvane/accounts/a1/companies/c1/notes.txt",
    "browser-mode/direct-profile/Default/Bookmarks",
    "browser-mode/downloads/invoice.pdf",
  ],
  new: [
    "app-context.json",
    "app-context.json.quorell-link-skipped.txt",
    "korvane/korvane.json",
    "korvane/accounts/a1/companies/c1/notes.txt",
    "browser-mode/profiles/c1/s1/Default/History",
    "browser-mode/downloads/invoice.pdf",
  ],
};

/** A profile in use, and another one that waits for the next start. */
export async function stageImport(userDataDir: string, id = "import-1"): Promise<void> {
  writeProfile(userDataDir, "old");
  const journal = stagedImportJournal(userDataDir, id);
  writeProfile(journal.incomingDir, "new");
  await writeDataTransferJournal(userDataDir, journal);
}

export function writeProfile(folder: string, owner: Owner): void {
  for (const path of FILES[owner]) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), owner);
  }
  const path = join(folder, "korvane.db");
  const database = openMainDatabase(path);
  database.prepare("INSERT INTO desktop_preference VALUES ('owner', ?, 0)").run(owner);
  // The old launch was killed, and has left its last changes in the log. What is staged is one file.
  if (owner === "old") for (const suffix of ["", "-wal"]) copyFileSync(path + suffix, `${path}${suffix}.kept`);
  closeDatabase(database);
  if (owner === "old") for (const suffix of ["", "-wal"]) renameSync(`${path}${suffix}.kept`, path + suffix);
}

/** What a start of the application does first. */
export function startOn(
  userDataDir: string,
  profile = { verifyRestoredData: false },
): ReturnType<typeof settleInterruptedImport> {
  const transferJobs = { assertSoundMainDatabase: async (path: string) => assertSoundMainDatabase(path) };
  return settleInterruptedImport(resolveUserDataPaths(userDataDir), {
    transferJobs,
    profile,
    log: createRecordingLogger(),
  });
}

/** Whose profile this is. Names each root that belongs to another, if there is any. */
export function ownerOf(userDataDir: string): string {
  const found = MANAGED_PROFILE_ROOTS.flatMap((root) => filesIn(join(userDataDir, root)));
  const owners = new Set(found.map(({ content }) => content));
  const [owner = "nobody"] = owners;
  const isWhole = owners.size === 1 && found.length === (FILES[owner as Owner]?.length ?? 0) + 1;
  return isWhole ? owner : found.map(({ path, content }) => `${path.slice(userDataDir.length)}: ${content}`).join("\n");
}

function filesIn(path: string): { path: string; content: string }[] {
  if (!existsSync(path)) return [];
  if (statSync(path).isDirectory()) return readdirSync(path).flatMap((name) => filesIn(join(path, name)));
  return [{ path, content: path.endsWith(".db") ? ownerInDatabase(path) : readFileSync(path, "utf8") }];
}

function ownerInDatabase(path: string): string {
  const database = createDatabase(path);
  try {
    return String(
      database.prepare("SELECT value FROM desktop_preference WHERE preference_key = 'owner'").pluck().get(),
    );
  } finally {
    closeDatabase(database);
  }
}
