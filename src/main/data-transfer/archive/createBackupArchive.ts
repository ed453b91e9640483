import { createHash, randomUUID } from "node:crypto";
import { createReadStream, createWriteStream, mkdirSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import { retryTransientFileOp, systemErrorCode } from "@korvane/files";
import { ZipFile } from "yazl";
import {
  BACKUP_LIMITS,
  BackupArchiveError,
  type BackupLimits,
  type BackupManifestEntry,
  MANIFEST_NAME,
  type SkippedSymlink,
  writeManifest,
} from "./backupManifest.ts";
import { hashBackupFile } from "./hashBackupFile.ts";
import { placeNewFile } from "./placeNewFile.ts";

export interface BackupEntryInput {
  /** Its name in the backup. */
  path: string;
  source: { contents: Uint8Array } | { path: string };
  mode?: number;
}

export interface BackupInput {
  /** Must not exist yet. */
  backupPath: string;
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
  const temporaryPath = join(folder, `.${basename(backupPath)}.${backupId}.partial`);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const sha256 = await retryTransientFileOp(() => {
      rmSync(temporaryPath, { force: true });
      return writeZip(temporaryPath, manifest, hashed, limits);
    });
    await placeNewFile(temporaryPath, backupPath);
    return { backupId, sha256 };
  } catch (cause) {
    throw systemErrorCode(cause) === "EEXIST" ? new BackupArchiveError("Backup file already exists", { cause }) : cause;
  } finally {
    removeQuietly(temporaryPath);
  }
}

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
    const { sizeBytes: bytes, sha256 } =
      "contents" in source
        ? { sizeBytes: source.contents.length, sha256: sha256Of(source.contents) }
        : hashBackupFile(source.path);
    const archivePath = `files/${sha256Of(path)}/${position}`;
    return { source, stored: { path, archivePath, bytes, sha256, ...(mode !== undefined && { mode: mode & 0o777 }) } };
  });
}

/** Returns the digest of what it wrote. */
async function writeZip(path: string, manifest: Buffer, entries: HashedEntry[], limits: BackupLimits): Promise<string> {
  const zip = new ZipFile();
  const digest = createHash("sha256");
  let length = 0;
  const meter = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      length += chunk.length;
      if (length > limits.maxArchiveBytes) return done(new BackupArchiveError("Backup file exceeds the size limit"));
      digest.update(chunk);
      done(null, chunk);
    },
  });
  zip.on("error", (error) => meter.destroy(error));

  let reading: ReturnType<typeof createReadStream> | undefined;
  const options = { forceZip64Format: true };
  zip.addBuffer(manifest, MANIFEST_NAME, options);
  for (const { stored, source } of entries) {
    if ("contents" in source) zip.addBuffer(Buffer.from(source.contents), stored.archivePath, options);
    else
      zip.addReadStreamLazy(stored.archivePath, { ...options, size: stored.bytes }, (deliver) => {
        reading = createReadStream(source.path).on("error", (error) => zip.emit("error", error));
        deliver(null, reading);
      });
  }
  zip.end({ ...options, comment: "" });
  try {
    await pipeline(zip.outputStream, meter, createWriteStream(path, { flags: "wx", mode: 0o600, flush: true }));
  } finally {
    reading?.destroy();
  }
  return digest.digest("hex");
}

function sha256Of(content: string | Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // The backup itself is there or has failed by now; a leftover beside it changes neither.
  }
}
