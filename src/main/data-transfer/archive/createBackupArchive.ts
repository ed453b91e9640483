import { createHash, randomUUID } from "node:crypto";
import { closeSync, fsyncSync, mkdirSync, openSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { flushFolder, retryTransientFileOp, systemErrorCode } from "@korvane/files";
import {
  BACKUP_LIMITS,
  BackupArchiveError,
  type BackupLimits,
  type BackupManifestEntry,
  MANIFEST_NAME,
  type SkippedSymlink,
  writeManifest,
} from "./backupManifest.ts";
import { fileChunks } from "./fileChunks.ts";
import { hashChunks } from "./hashChunks.ts";
import { placeNewFile } from "./placeNewFile.ts";
import { ZipWriter } from "./ZipWriter.ts";

export interface BackupEntryInput {
  /** Its name in the backup. */
  path: string;
  source: { contents: Uint8Array } | { path: string };
  mode?: number;
}

export interface BackupInput {
  /** Must not exist yet. */
  backupPath: string;
  /** Where it is written, in the same folder. */
  temporaryPath?: string;
  entries: BackupEntryInput[];
  skippedSymlinks?: SkippedSymlink[];
  createdAt: string;
  appVersion: string;
  limits?: BackupLimits;
}

export interface CreatedBackup {
  backupId: string;
  /** Of the whole archive. */
  sha256: string;
}

/** Writes beside the wanted place and moves there at the end, so that a half-written backup is never found. */
export async function createBackupArchive(input: BackupInput): Promise<CreatedBackup> {
  const { backupPath, entries, skippedSymlinks, createdAt, appVersion, limits = BACKUP_LIMITS } = input;
  const backupId = randomUUID();
  const hashed = hashEntries(entries);
  const manifest = writeManifest(
    { backupId, createdAt, appVersion, skippedSymlinks, entries: hashed.map(({ stored }) => stored) },
    limits,
  );

  const folder = dirname(backupPath);
  const { temporaryPath = temporaryPathFor(backupPath, backupId) } = input;
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const sha256 = await retryTransientFileOp(async () => {
      rmSync(temporaryPath, { force: true });
      return writeZip(temporaryPath, manifest, hashed, limits);
    });
    await placeNewFile(temporaryPath, backupPath);
    // The next thing the user does may be to pull out the stick. Not every folder can be flushed.
    await flushFolder(folder).catch(() => {});
    return { backupId, sha256 };
  } catch (cause) {
    throw systemErrorCode(cause) === "EEXIST" ? new BackupArchiveError("Backup file already exists", { cause }) : cause;
  } finally {
    removeQuietly(temporaryPath);
  }
}

export const temporaryPathFor = (backupPath: string, id: string) =>
  join(dirname(backupPath), `.${basename(backupPath)}.${id}.partial`);

interface HashedEntry {
  stored: BackupManifestEntry;
  source: BackupEntryInput["source"];
}

function hashEntries(entries: BackupEntryInput[]): HashedEntry[] {
  if (new Set(entries.map(({ path }) => path)).size < entries.length) {
    throw new BackupArchiveError("Backup contains duplicate entry paths");
  }
  const inOrder = entries.toSorted((a, b) => (a.path < b.path ? -1 : 1));
  return inOrder.map(({ path, source, mode }, position) => {
    const { sizeBytes: bytes, sha256 } = hashChunks(chunksOf(source));
    const archivePath = `files/${createHash("sha256").update(path).digest("hex")}/${position}`;
    return { source, stored: { path, archivePath, bytes, sha256, ...(mode !== undefined && { mode: mode & 0o777 }) } };
  });
}

const chunksOf = (source: BackupEntryInput["source"]) =>
  "contents" in source ? [source.contents] : fileChunks(source.path);

/** Returns the digest of what it wrote. */
function writeZip(path: string, manifest: Buffer, entries: HashedEntry[], limits: BackupLimits): string {
  const digest = createHash("sha256");
  let length = 0;
  const file = openSync(path, "wx", 0o600);
  try {
    const zip = new ZipWriter((bytes) => {
      length += bytes.length;
      if (length > limits.maxArchiveBytes) throw new BackupArchiveError("Backup file exceeds the size limit");
      digest.update(bytes);
      writeFileSync(file, bytes);
    }, limits);
    zip.add(MANIFEST_NAME, [manifest]);
    for (const { stored, source } of entries) zip.add(stored.archivePath, chunksOf(source));
    zip.end();
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  return digest.digest("hex");
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // The backup itself is there or has failed by now; a leftover beside it changes neither.
  }
}
