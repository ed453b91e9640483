import {
  closeSync,
  fchmodSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { flushFolder, systemErrorCode } from "@korvane/files";
import { isPlainObject } from "@korvane/protocol";
import type { Platform } from "@korvane/shell";
import { BackupArchiveError } from "../archive/backupManifest.ts";
import { placeNewFile } from "../archive/placeNewFile.ts";
import {
  AGENT_CONFIG_PATH,
  companyFileAt,
  isBrowserSettings,
  mapArchivePathToProfilePath,
  PREFERENCES_PATH,
} from "../content/archivePaths.ts";
import { PortableNameMapper } from "../content/PortableNameMapper.ts";
import { adoptAgentStore } from "./adoptAgentStore.ts";
import { assertBackupSqliteIntegrity, type OpenedBackup } from "./openBackup.ts";

export interface StagingTarget {
  /** Gets the new profile, laid out like the user-data folder. */
  incomingDir: string;
  /** Where it will lie after the next start. */
  userDataDir: string;
  /** Decides which names are fit. */
  platform: Platform;
}

interface StagedFile {
  path: string;
  /** Where it lies now. */
  sourcePath: string;
  /** Its names from the user-data folder on. */
  place: string[];
  mode?: number;
}

const LINK_NOTE_SUFFIX = ".quorell-link-skipped.txt";
export const PENDING_PREFERENCES_NAME = "pending-renderer-preferences.json";

/** Lays a backup out as a profile of this computer. When it returns, all of it is on the disk. */
export async function stageBackupImport(backup: OpenedBackup, target: StagingTarget): Promise<void> {
  const { incomingDir, userDataDir, platform } = target;
  const names = new PortableNameMapper(platform);
  const placeOf = (path: string) => names.map(mapArchivePathToProfilePath(path) ?? []);
  mkdirSync(incomingDir, { recursive: true, mode: 0o700 });

  const staged: StagedFile[] = [];
  for (const { path, sourcePath, mode } of backup.entries) {
    if (path === PREFERENCES_PATH || isBrowserSettings(path)) continue;
    const place = placeOf(path);
    const stagedPath = join(incomingDir, ...place);
    await placeEntry(path, sourcePath, stagedPath);
    staged.push({ path, sourcePath: stagedPath, place, mode });
  }
  for (const { path, target } of backup.manifest.skippedSymlinks ?? []) {
    leaveLinkNote(join(incomingDir, ...placeOf(path)) + LINK_NOTE_SUFFIX, target);
  }
  names.writeNameMaps(incomingDir);
  writeNewFile(join(incomingDir, PENDING_PREFERENCES_NAME), JSON.stringify(backup.rendererPreferences));

  for (const { sourcePath, place } of staged) {
    // A file of that name in a session's folder is the user's.
    if (companyFileAt(place)?.path === "store.sqlite") adoptAgentStore(sourcePath, join(userDataDir, ...place));
  }
  assertBackupSqliteIntegrity(staged);
  await settleOnDisk(incomingDir, platform === "win32" ? [] : staged);
}

async function placeEntry(path: string, sourcePath: string, destination: string): Promise<void> {
  try {
    mkdirSync(dirname(destination), { recursive: true, mode: 0o700 });
    if (path === AGENT_CONFIG_PATH) writeNewFile(destination, sanitizeAgentConfigEntry(readFileSync(sourcePath)));
    else await placeNewFile(sourcePath, destination);
  } catch (cause) {
    // There is more than one way to name a place, and a file can't lie inside another.
    const isTaken = ["EEXIST", "ENOTDIR"].includes(systemErrorCode(cause) ?? "");
    throw isTaken ? new BackupArchiveError("Backup contains duplicate entry paths", { cause }) : cause;
  }
}

/** The agent's home is another one here. Anything else stays as it is, byte for byte. */
function sanitizeAgentConfigEntry(bytes: Buffer): string | Buffer {
  try {
    const config: unknown = JSON.parse(bytes.toString());
    if (!isPlainObject(config) || !("homeDir" in config)) return bytes;
    const { homeDir: _, ...rest } = config;
    return `${JSON.stringify(rest, null, 2)}\n`;
  } catch {
    return bytes;
  }
}

function leaveLinkNote(path: string, target: string): void {
  const note = `This symbolic link was not restored because links are not portable across devices.\nOriginal link target: ${target}\n`;
  try {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    writeNewFile(path, note);
  } catch (error) {
    // The note of an earlier import may have come with the backup. No link is worth failing for.
    if (!["EEXIST", "ENOTDIR", "ENAMETOOLONG"].includes(systemErrorCode(error) ?? "")) throw error;
  }
}

function writeNewFile(path: string, content: string | Uint8Array): void {
  writeFileSync(path, content, { flag: "wx", mode: 0o600 });
}

/** Gives the files their rights, and waits for the disk: the next start relies on all that lies here. */
async function settleOnDisk(incomingDir: string, files: StagedFile[]): Promise<void> {
  const modes = new Map(files.map(({ sourcePath, mode }) => [sourcePath, mode]));
  await flushTree(incomingDir);
  await flushFolder(dirname(incomingDir));

  async function flushTree(folder: string): Promise<void> {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) await flushTree(path);
      else flushFile(path, modes.get(path));
    }
    await flushFolder(folder);
  }
}

function flushFile(path: string, mode: number | undefined): void {
  const file = openSync(path, "r+");
  try {
    if (mode !== undefined) fchmodSync(file, mode);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
