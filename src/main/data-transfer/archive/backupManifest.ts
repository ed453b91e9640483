import { check, nonNegativeInteger, openRecord, repeatedIndexes, z } from "@korvane/protocol";

/** Never of the form that entries have. */
export const MANIFEST_NAME = "manifest.json";
const FORMAT = "quorell-backup";
const FORMAT_VERSION = 1;
const MAX_LINK_TARGET_BYTES = 4096;

/** The archive is refused. The pages tell these failures apart by their texts. */
export class BackupArchiveError extends Error {
  override readonly name = "BackupArchiveError";
  readonly code = "BACKUP_REFUSED";
}

export interface BackupLimits {
  maxArchiveBytes: number;
  maxEntryCount: number;
  maxManifestBytes: number;
  maxEntryBytes: number;
  maxTotalBytes: number;
  /** Of one entry. */
  maxCompressionRatio: number;
  /** Of all that an archive holds beyond `freelyPackedBytes`. A database may have any number of unused pages. */
  maxTotalRatio: number;
  freelyPackedBytes: number;
}

const TERABYTE = 1024 ** 4;

/** Beyond any real profile. What an archive can do to a disk is limited by the free space that it is measured against. */
export const BACKUP_LIMITS: BackupLimits = {
  maxArchiveBytes: TERABYTE,
  maxEntryCount: 1_000_000,
  // The longest text that the engine can hold is a little longer.
  maxManifestBytes: 500 * 1024 ** 2,
  maxEntryBytes: TERABYTE,
  maxTotalBytes: 4 * TERABYTE,
  // Deflate reaches 1,032 with nothing but zeros, as in the unused pages of a database.
  maxCompressionRatio: 1100,
  // Logs and tables of numbers reach 50.
  maxTotalRatio: 100,
  freelyPackedBytes: 1024 ** 3,
};

/** Relative, with "/" between its segments. What its names may lead to is the importer's care, who maps each of them. */
const entryPath = z
  .string()
  .refine((path) => !path.includes("\0") && path.split("/").every((segment) => segment !== ""));

const ManifestEntry = openRecord({
  path: entryPath,
  /** Where the archive holds the bytes. */
  archivePath: z.string().regex(/^files\/[0-9a-f]{64}\/\d+$/),
  bytes: z.number(),
  sha256: z.string(),
  mode: z.int().min(0).max(0o777).optional(),
});

const SkippedSymlink = openRecord({
  path: entryPath,
  target: z.string().refine((target) => Buffer.byteLength(target) <= MAX_LINK_TARGET_BYTES),
});

const BackupManifest = openRecord({
  format: z.literal(FORMAT),
  formatVersion: z.literal(FORMAT_VERSION),
  backupId: z.string(),
  createdAt: z.string(),
  appVersion: z.string(),
  skippedSymlinkCount: nonNegativeInteger.optional(),
  skippedSymlinks: z.array(SkippedSymlink).optional(),
  entries: z.array(ManifestEntry),
});

export type BackupManifestEntry = z.infer<typeof ManifestEntry>;
export type SkippedSymlink = z.infer<typeof SkippedSymlink>;
export type BackupManifest = z.infer<typeof BackupManifest>;

type ManifestContent = Omit<BackupManifest, "format" | "formatVersion" | "skippedSymlinkCount">;

/** The manifest as it is stored. What a reader would refuse is refused here, so that no such backup is made. */
export function writeManifest(content: ManifestContent, limits: BackupLimits): Buffer {
  const { backupId, createdAt, appVersion, skippedSymlinks = [], entries } = content;
  const manifest: BackupManifest = {
    format: FORMAT,
    formatVersion: FORMAT_VERSION,
    backupId,
    createdAt,
    appVersion,
    skippedSymlinkCount: skippedSymlinks.length,
    skippedSymlinks,
    entries,
  };
  checkManifest(manifest, limits);
  const bytes = Buffer.from(JSON.stringify(manifest));
  if (bytes.length > limits.maxManifestBytes) throw manifestTooLarge();
  return bytes;
}

export function readManifest(bytes: Buffer, limits: BackupLimits): BackupManifest {
  let value: unknown;
  try {
    value = JSON.parse(bytes.toString());
  } catch (cause) {
    throw new BackupArchiveError("Backup manifest is invalid", { cause });
  }
  return checkManifest(value, limits);
}

export const manifestTooLarge = () => new BackupArchiveError("Backup manifest exceeds the size limit");

function checkManifest(value: unknown, limits: BackupLimits): BackupManifest {
  const result = check(BackupManifest, value);
  if (!result.ok) throw new BackupArchiveError("Backup manifest is invalid");
  const { entries, skippedSymlinks = [] } = result.value;
  const isRepeated = [
    repeatedIndexes(entries, ({ path }) => path),
    repeatedIndexes(entries, ({ archivePath }) => archivePath),
  ].some((repeated) => repeated.length > 0);
  if (isRepeated || skippedSymlinks.length > limits.maxEntryCount) {
    throw new BackupArchiveError("Backup manifest is invalid");
  }
  if (entries.length > limits.maxEntryCount) throw new BackupArchiveError("Backup contains too many entries");
  let total = 0;
  for (const { bytes } of entries) {
    if (!Number.isSafeInteger(bytes) || bytes < 0 || bytes > limits.maxEntryBytes) {
      throw new BackupArchiveError("Backup entry exceeds the per-file size limit");
    }
    total += bytes;
    if (total > limits.maxTotalBytes) throw new BackupArchiveError("Backup exceeds the total size limit");
  }
  return result.value;
}
