/*
 * Yields a regular file's bytes through one reused buffer, so a consumer must finish with a piece
 * before asking for the next.
 */
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { BackupArchiveError } from "./backupManifest.ts";

const CHUNK_BYTES = 1024 * 1024;

/** A file piece by piece, in blocking calls. Each piece is overwritten by the next. */
export function* fileChunks(path: string): Generator<Buffer> {
  const file = openSync(path, "r");
  try {
    yield* openFileChunks(file);
  } finally {
    // Also runs when the consumer stops early.
    closeSync(file);
  }
}

export function* openFileChunks(file: number): Generator<Buffer> {
  const status = fstatSync(file);
  if (!status.isFile()) throw new BackupArchiveError("Backup source is not a regular file");
  // An empty file gives an empty buffer, which skips the loop.
  const chunk = Buffer.allocUnsafe(Math.min(status.size, CHUNK_BYTES));
  for (let position = 0; chunk.length > 0; ) {
    const length = readSync(file, chunk, 0, chunk.length, position);
    if (length === 0) return;
    yield chunk.subarray(0, length);
    position += length;
  }
}
