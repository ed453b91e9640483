/*
 * Hashes and counts chunks in one pass, using each before requesting the next, so fileChunks may
 * reuse its buffer.
 */
import { createHash } from "node:crypto";

export interface ContentHash {
  sizeBytes: number;
  sha256: string;
}

export function hashChunks(chunks: Iterable<Uint8Array>): ContentHash {
  const hash = createHash("sha256");
  let sizeBytes = 0;
  for (const chunk of chunks) {
    hash.update(chunk);
    sizeBytes += chunk.length;
  }
  return { sizeBytes, sha256: hash.digest("hex") };
}
