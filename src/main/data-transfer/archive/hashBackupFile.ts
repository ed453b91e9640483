/*
 * Computes size and SHA-256 of a file in one pass with a single reused buffer; hashBackupFile
 * opens and closes the file itself, while hashOpenFile leaves the descriptor to its caller.
 */
import { createHash } from "node:crypto";
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { BackupArchiveError } from "./backupManifest.ts";

const CHUNK_BYTES = 1024 * 1024;

/** Reads the file in blocking calls, so it belongs into a worker. */
export function hashBackupFile(path: string): { sizeBytes: number; sha256: string } {
  const file = openSync(path, "r");
  try {
    return hashOpenFile(file);
  } finally {
    closeSync(file);
  }
}

export function hashOpenFile(file: number): { sizeBytes: number; sha256: string } {
  if (!fstatSync(file).isFile()) throw new BackupArchiveError("Backup source is not a regular file");
  const hash = createHash("sha256");
  const chunk = Buffer.allocUnsafe(CHUNK_BYTES);
  let sizeBytes = 0;
  for (;;) {
    // The bytes counted so far are also the next position, so a short read leaves no gap.
    const length = readSync(file, chunk, 0, CHUNK_BYTES, sizeBytes);
    if (length === 0) return { sizeBytes, sha256: hash.digest("hex") };
    hash.update(chunk.subarray(0, length));
    sizeBytes += length;
  }
}
