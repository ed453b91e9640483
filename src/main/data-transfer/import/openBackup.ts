/*
 * Unpacks a backup and puts it through a chain of checks, from its paths to the databases
 * themselves, and hands it on only when all have passed. A failed check throws and leaves the
 * extracted files where they are; the callers that chose the staging folder remove it. The checks
 * work on the extracted copies, and the last one changes the main database's copy, so what is
 * staged later is that updated copy.
 */
import { readFileSync } from "node:fs";
import { CHECKPOINT_STEPS, STORE_STEPS } from "@korvane/agent-core/store";
import { assertDatabaseIntegrity, closeDatabase, createDatabase } from "@korvane/db";
import type { RendererPreferences } from "#shared/dataTransfer/RendererPreferences.ts";
import { ensureMainSchemaAtPath } from "../../storage/mainDatabase.ts";
import { BackupArchiveError } from "../archive/backupManifest.ts";
import {
  type BackupReading,
  type ExtractedBackup,
  type ExtractedBackupEntry,
  readBackupArchive,
} from "../archive/readBackupArchive.ts";
import {
  companyFileAt,
  isMainDatabaseEntry,
  isSqliteArchivePath,
  isSupportedBackupPath,
  isSupportedLinkPath,
  mapArchivePathToProfilePath,
  PREFERENCES_PATH,
} from "../content/archivePaths.ts";
import { parseRendererPreferences } from "../content/parseRendererPreferences.ts";
import { dropTriggers } from "./dropTriggers.ts";

/** The versions of the agent's databases that this application can open. */
const AGENT_DATABASE_VERSIONS: Record<string, number> = {
  "store.sqlite": STORE_STEPS.length,
  "checkpoints.sqlite": CHECKPOINT_STEPS.length,
};

export interface OpenedBackup extends ExtractedBackup {
  rendererPreferences: RendererPreferences;
}

/** Unpacks a backup and makes sure that this application could run on all of it. */
export async function openBackup(reading: BackupReading): Promise<OpenedBackup> {
  const backup = await readBackupArchive(reading);
  const { entries, manifest } = backup;
  const preferences = entries.find(({ path }) => path === PREFERENCES_PATH);
  if (!preferences) throw new BackupArchiveError("Backup renderer preferences are missing");
  const rendererPreferences = parseRendererPreferences(readFileSync(preferences.sourcePath));
  // One unfit path refuses the whole backup. A manifest without a list of skipped links counts as
  // having none.
  const isSupported =
    entries.every(({ path }) => isSupportedBackupPath(path)) &&
    (manifest.skippedSymlinks ?? []).every(({ path }) => isSupportedLinkPath(path));
  if (!isSupported) throw new BackupArchiveError("Backup contains unsupported entries");

  const mainDatabase = findSingleMainDatabase(entries);
  // Comes before the version checks, which open the agent's databases, and before the schema
  // update, which changes the main one.
  assertBackupSqliteIntegrity(entries);
  for (const entry of entries) assertKnownAgentDatabase(entry);
  verifyBackupMainDatabase(mainDatabase.sourcePath);
  return { ...backup, rendererPreferences };
}

/**
 * Exactly one entry must match. With none `mainDatabase` is undefined, with two `others` holds
 * one, and both cases end in the same error.
 */
export function findSingleMainDatabase<Entry extends { path: string }>(entries: Entry[]): Entry {
  const [mainDatabase, ...others] = entries.filter(({ path }) => isMainDatabaseEntry(path));
  if (mainDatabase && others.length === 0) return mainDatabase;
  throw new BackupArchiveError("Backup main database is missing");
}

/**
 * The archive path decides whether a file is checked, and `sourcePath` says which copy is read.
 * That lets staging run the same check on the files at their new places.
 */
export function assertBackupSqliteIntegrity(entries: Pick<ExtractedBackupEntry, "path" | "sourcePath">[]): void {
  for (const { path, sourcePath } of entries) if (isSqliteArchivePath(path)) assertDatabaseIntegrity(sourcePath);
}

/** The agent refuses a newer database, and then nobody could sign in to that company. */
function assertKnownAgentDatabase({ path, sourcePath }: ExtractedBackupEntry): void {
  // A path without a place in the profile, or one that isn't a company's file, finds no number
  // here and passes, as does any company file that the table doesn't name.
  const known = AGENT_DATABASE_VERSIONS[companyFileAt(mapArchivePathToProfilePath(path) ?? [])?.path ?? ""];
  if (known === undefined) return;
  const database = createDatabase(sourcePath);
  try {
    // Older databases pass: if five steps are known, a `user_version` of 3 or 5 is accepted and 6
    // is refused.
    if (Number(database.pragma("user_version", { simple: true })) <= known) return;
    throw new BackupArchiveError("Backup holds an Agent store that is newer than the current supported schema");
  } finally {
    closeDatabase(database);
  }
}

/** Brings the extracted copy up to date, as start-up will do with the restored one. */
function verifyBackupMainDatabase(path: string): void {
  const database = createDatabase(path);
  try {
    // Triggers that came with the backup would otherwise run along with whatever the schema update
    // writes.
    dropTriggers(database);
  } finally {
    closeDatabase(database);
  }
  // Works from the path, so the connection above is closed first.
  ensureMainSchemaAtPath(path);
}
