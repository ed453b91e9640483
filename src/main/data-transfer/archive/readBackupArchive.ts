/*
 * Turns a backup zip into files in a staging folder, and refuses it with a BackupArchiveError
 * where its content doesn't fit. One open descriptor serves the whole run: the archive is hashed,
 * its entries are indexed by name, and the manifest among them is read. The sizes that the
 * manifest states are weighed against disk space and archive size before extraction, and each
 * entry is checked against its own record as it is unpacked. System errors keep their own form.
 */
import { createHash } from "node:crypto";
import { closeSync, constants, mkdirSync, openSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { freeBytes, retryTransientFileOp } from "@korvane/files";
import type { Entry } from "yauzl";
import { isSqliteArchivePath } from "../content/archivePaths.ts";
import {
  BACKUP_LIMITS,
  BackupArchiveError,
  type BackupLimits,
  type BackupManifest,
  type BackupManifestEntry,
  MANIFEST_NAME,
  manifestTooLarge,
  readManifest,
} from "./backupManifest.ts";
import { openFileChunks } from "./fileChunks.ts";
import { hashChunks } from "./hashChunks.ts";
import { ZipSource } from "./ZipSource.ts";

export interface ExtractedBackupEntry {
  /** Its name in the backup. */
  path: string;
  /** The extracted file. */
  sourcePath: string;
  /**
   * As the manifest states it. The extracted file itself is created with 0o600 instead.
   */
  mode?: number;
}

export interface ExtractedBackup {
  manifest: BackupManifest;
  entries: ExtractedBackupEntry[];
  archiveSha256: string;
}

export interface BackupReading {
  backupPath: string;
  /** The caller removes it, also after a failure. */
  stagingDir: string;
  /** Of the archive that the user has agreed to. */
  expectedSha256?: string;
  limits?: Partial<BackupLimits>;
  /** Of the file system that holds the folder. */
  availableBytes?(folder: string): bigint;
}

/** Left free beside what an import writes. */
const DISK_MARGIN_BYTES = 256n * 1024n ** 2n;

/** Checks the whole archive and unpacks it. Files are named by position, so no name in it can lead anywhere. */
export async function readBackupArchive(reading: BackupReading): Promise<ExtractedBackup> {
  const { backupPath, stagingDir, expectedSha256, availableBytes } = reading;
  const limits = { ...BACKUP_LIMITS, ...reading.limits };
  // Opened once: what was hashed is what is read, whatever takes its place in the folder meanwhile.
  const file = await retryTransientFileOp(async () => openSync(backupPath, "r"));
  try {
    // Size and digest come first, before anything is parsed or written. A changed archive is thus
    // reported as changed even if it is also too large.
    const { sizeBytes, sha256: archiveSha256 } = hashChunks(openFileChunks(file));
    if (expectedSha256 !== undefined && archiveSha256 !== expectedSha256) {
      throw new BackupArchiveError("Backup changed after preview");
    }
    if (sizeBytes > limits.maxArchiveBytes) throw new BackupArchiveError("Backup file exceeds the size limit");
    mkdirSync(stagingDir, { recursive: true, mode: 0o700 });
    const zip = await orRefuse("Backup manifest is missing", ZipSource.open(file, sizeBytes));
    const zipEntries = await orRefuse("Backup manifest is invalid", listEntries(zip, limits));
    const manifest = await readManifestEntry(zip, zipEntries.get(MANIFEST_NAME), limits);
    assertImportDiskSpace(stagingDir, manifest, availableBytes);
    assertPlausibleTotal(sizeBytes, manifest, limits);
    // The await has to stay inside the try: otherwise the descriptor would be closed while entries
    // are still being read from it.
    return { manifest, entries: await extractEntries(zip, zipEntries, manifest, stagingDir, limits), archiveSha256 };
  } finally {
    closeSync(file);
  }
}

/** Before anything is written. Each entry is held to its stated size later. */
function assertPlausibleTotal(archiveBytes: number, { entries }: BackupManifest, limits: BackupLimits): void {
  // Databases don't count here, though assertPlausibleSize still holds each to the ratio for one
  // entry. With a total ratio of 10 and 1000 freely packed bytes, a 200-byte archive may state
  // 3000 bytes of other files, not 3001.
  const dense = entries.filter(({ path }) => !isSqliteArchivePath(path));
  const total = dense.reduce((sum, { bytes }) => sum + bytes, 0);
  if (total > archiveBytes * limits.maxTotalRatio + limits.freelyPackedBytes) {
    throw new BackupArchiveError("Backup exceeds the compression-ratio limit");
  }
}

/**
 * Asks for twice the payload and the margin: 1 GiB of entries needs 2 GiB and 256 MiB. The error
 * carries the code that the system itself uses for a full disk.
 */
export function assertImportDiskSpace(
  stagingDir: string,
  { entries }: Pick<BackupManifest, "entries">,
  availableBytes = freeBytes,
): void {
  const payload = entries.reduce((total, { bytes }) => total + BigInt(bytes), 0n);
  if (availableBytes(stagingDir) < 2n * payload + DISK_MARGIN_BYTES) {
    throw Object.assign(new Error("Insufficient disk space to import this backup"), { code: "ENOSPC" });
  }
}

/** By name, without the folders. */
async function listEntries(zip: ZipSource, { maxEntryCount }: BackupLimits): Promise<Map<string, Entry>> {
  const entries = new Map<string, Entry>();
  let count = 0;
  for await (const entry of zip.entries()) {
    count++;
    // Zip files made on Unix keep the file mode in the upper 16 bits. A link's 0o120777 masked
    // with S_IFMT leaves 0o120000, which is S_IFLNK.
    const isLink = ((entry.externalFileAttributes >>> 16) & constants.S_IFMT) === constants.S_IFLNK;
    // The extra one is the manifest. Folders count too, as they are skipped only below: with a
    // limit of 3, the fifth entry is refused.
    if (isLink || count > maxEntryCount + 1) {
      throw new BackupArchiveError("Backup contains unsafe or too many entries");
    }
    if (entry.fileName.endsWith("/")) continue;
    if (entries.has(entry.fileName)) throw new BackupArchiveError("Backup contains unexpected entries");
    entries.set(entry.fileName, entry);
  }
  return entries;
}

async function readManifestEntry(zip: ZipSource, entry: Entry | undefined, limits: BackupLimits) {
  if (!entry) throw new BackupArchiveError("Backup manifest is missing");
  if (entry.uncompressedSize > limits.maxManifestBytes) throw manifestTooLarge();
  const chunks: Buffer[] = [];
  // The reader holds each entry to the size that it states.
  await readEntry(zip, entry, "Backup manifest is invalid", (chunk) => chunks.push(chunk));
  return readManifest(Buffer.concat(chunks), limits);
}

async function extractEntries(
  zip: ZipSource,
  zipEntries: Map<string, Entry>,
  { entries }: BackupManifest,
  stagingDir: string,
  limits: BackupLimits,
): Promise<ExtractedBackupEntry[]> {
  // Archive and manifest must agree both ways: an entry that the manifest doesn't list is refused
  // here, a listed one that is absent in the loop below.
  const listed = new Set([MANIFEST_NAME, ...entries.map(({ archivePath }) => archivePath)]);
  for (const name of zipEntries.keys()) {
    if (!listed.has(name)) throw new BackupArchiveError("Backup contains unexpected entries");
  }
  const filesDir = join(stagingDir, "files");
  // Not recursive, so it fails if the folder exists: each reading needs a staging folder without
  // the files of an earlier one.
  mkdirSync(filesDir, { mode: 0o700 });
  const extracted: ExtractedBackupEntry[] = [];
  for (const [position, expected] of entries.entries()) {
    const entry = zipEntries.get(expected.archivePath);
    if (!entry) throw new BackupArchiveError("Backup entry is missing");
    assertPlausibleSize(entry, expected, limits);
    const sourcePath = join(filesDir, String(position));
    await retryTransientFileOp(() => {
      // A failed attempt may leave a partial file, and extractEntry insists on creating its own.
      // Each attempt also starts a new hash.
      rmSync(sourcePath, { force: true });
      return extractEntry(zip, entry, expected, sourcePath);
    });
    extracted.push({ path: expected.path, sourcePath, mode: expected.mode });
  }
  return extracted;
}

function assertPlausibleSize(
  entry: Entry,
  { bytes }: BackupManifestEntry,
  { maxCompressionRatio }: BackupLimits,
): void {
  // An empty entry may take no space, any other must take some. At a ratio of 100, 10 compressed
  // bytes may stand for 1000 at most.
  const { compressedSize, uncompressedSize } = entry;
  const isPlausible =
    uncompressedSize === bytes && (compressedSize > 0 || bytes === 0) && bytes <= compressedSize * maxCompressionRatio;
  if (!isPlausible) throw new BackupArchiveError("Backup entry exceeds the compression-ratio limit");
}

async function extractEntry(zip: ZipSource, entry: Entry, expected: BackupManifestEntry, path: string): Promise<void> {
  const hash = createHash("sha256");
  const file = openSync(path, "wx", 0o600);
  try {
    await readEntry(zip, entry, "Backup entry is invalid", (chunk) => {
      hash.update(chunk);
      writeFileSync(file, chunk);
    });
  } finally {
    closeSync(file);
  }
  // Known only after the last chunk, so a file with wrong content is already in the staging folder
  // when this throws.
  if (hash.digest("hex") !== expected.sha256) throw new BackupArchiveError("Backup entry is invalid");
}

async function readEntry(zip: ZipSource, entry: Entry, refusal: string, take: (chunk: Buffer) => void): Promise<void> {
  const read = async () => {
    for await (const chunk of zip.contentOf(entry)) take(chunk);
  };
  await orRefuse(refusal, read());
}

/** The library describes damage in words that no page knows. What the system says about files passes unchanged. */
async function orRefuse<Result>(refusal: string, work: Promise<Result>): Promise<Result> {
  try {
    return await work;
  } catch (cause) {
    // Node puts syscall on errors of the system. Object() is there because the in operator throws
    // on a primitive, and a thrown value can be one.
    if (cause instanceof BackupArchiveError || "syscall" in Object(cause)) throw cause;
    throw new BackupArchiveError(refusal, { cause });
  }
}
