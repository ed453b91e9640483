/*
 * Masks log lines, groups them greedily in their given order and compresses each group into one
 * JSON body; no lines give no bodies.
 */
import { gzipSync } from "node:zlib";
import { maskOutgoingText } from "#shared/logging/masking.ts";
import type { StoredLogLine } from "../log/logFile.ts";

export const MAX_BATCH_ENTRIES = 500;
const MAX_BATCH_BYTES = 2 * 1024 * 1024;

/** The bodies of the uploads that carry these lines: masked, in order, compressed. */
export function packLogBatches(lines: StoredLogLine[], homeDir: string): Buffer[] {
  const batches: { entries: string[]; bytes: number }[] = [];
  for (const line of lines) {
    const message = maskOutgoingText(line.message, homeDir);
    const entry = JSON.stringify({ ...line, message, stack: line.stack && maskOutgoingText(line.stack, homeDir) });
    const bytes = Buffer.byteLength(entry);
    const batch = batches.at(-1);
    // Sizes count the entries before compression, without commas or wrapper. Only the newest batch
    // is tried, which keeps the order, and an entry too large for any batch gets its own.
    if (batch && batch.entries.length < MAX_BATCH_ENTRIES && batch.bytes + bytes <= MAX_BATCH_BYTES) {
      batch.entries.push(entry);
      batch.bytes += bytes;
    } else {
      batches.push({ entries: [entry], bytes });
    }
  }
  return batches.map(({ entries }) => gzipSync(`{"entries":[${entries.join(",")}]}`));
}
