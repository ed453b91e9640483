import { appendFileSync, closeSync, fstatSync, mkdirSync, openSync, readSync, renameSync, statSync } from "node:fs";
import { dirname, join, parse } from "node:path";
import { ifValid, keepingRecord, z } from "@korvane/protocol";

export const MAX_LOG_BYTES = 10 * 1024 * 1024;

/** A line read back from the file, with whatever further keys it has. */
const StoredLogLine = keepingRecord({ level: z.string(), message: z.string(), stack: z.string().optional() });
export type StoredLogLine = z.infer<typeof StoredLogLine>;

export function mainLogPath(userDataDir: string): string {
  return join(userDataDir, "logs", "main.log");
}

export function rotatedLogPath(path: string): string {
  const { dir, name, ext } = parse(path);
  return join(dir, `${name}.old${ext}`);
}

/** Opens the file anew each time: the watchdog writes to it too, and either process may rotate it. */
export function appendToLogFile(path: string, line: string): void {
  const size = statSync(path, { throwIfNoEntry: false })?.size;
  if (size === undefined) mkdirSync(dirname(path), { recursive: true });
  else if (size > 0 && size + Buffer.byteLength(line) > MAX_LOG_BYTES) rotate(path);
  appendFileSync(path, line, { mode: 0o600 });
}

/** Skips what is no log line, such as the half that a power cut left. */
export function parseLogLines(text: string): StoredLogLine[] {
  return text.split("\n").flatMap((line) => {
    try {
      return ifValid(StoredLogLine, line ? JSON.parse(line) : null) ?? [];
    } catch {
      return [];
    }
  });
}

/** The lines within the file's last bytes; none when it can't be read. */
export function readLastLogLines(path: string, maxBytes: number): StoredLogLine[] {
  let descriptor: number | undefined;
  try {
    descriptor = openSync(path, "r");
    const { size } = fstatSync(descriptor);
    return parseLogLines(readBytes(descriptor, Math.max(0, size - maxBytes), size).toString());
  } catch {
    return [];
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}

export function readBytes(descriptor: number, start: number, end: number): Buffer {
  const bytes = Buffer.allocUnsafe(end - start);
  return bytes.subarray(0, readSync(descriptor, bytes, 0, bytes.length, start));
}

function rotate(path: string): void {
  try {
    renameSync(path, rotatedLogPath(path));
  } catch {
    // Windows refuses while another program has the file open. The line is kept, and the next one tries again.
  }
}
