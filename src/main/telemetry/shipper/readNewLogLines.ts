import { closeSync, fstatSync, openSync } from "node:fs";
import { openRecord, z } from "@korvane/protocol";
import { parseLogLines, readBytes, rotatedLogPath, type StoredLogLine } from "../log/logFile.ts";

/** A place in the log that stays right when the file is renamed. */
export const LogShipperCursor = openRecord({ inode: z.number(), offset: z.number().min(0) });
export type LogShipperCursor = z.infer<typeof LogShipperCursor>;

interface OpenLog {
  descriptor: number;
  inode: number;
  size: number;
}

/**
 * The lines written since the cursor, through a rotation too; without a cursor, none. Null while there is no log.
 * Each file is measured and read through one descriptor, so a rotation in between can't swap it.
 */
export function readNewLogLines(path: string, cursor: LogShipperCursor | null) {
  const current = openLog(path);
  if (!current) return null;
  const rotated = openLog(rotatedLogPath(path));
  try {
    const lines: StoredLogLine[] = planLogReads(current, rotated, cursor).flatMap(({ file, start }) =>
      parseLogLines(readBytes(file.descriptor, start, file.size).toString()),
    );
    return { lines, nextCursor: { inode: current.inode, offset: current.size } };
  } finally {
    closeSync(current.descriptor);
    if (rotated) closeSync(rotated.descriptor);
  }
}

function planLogReads(current: OpenLog, rotated: OpenLog | null, cursor: LogShipperCursor | null) {
  if (!cursor) return [];
  const { inode, offset } = cursor;
  if (inode === current.inode) return [{ file: current, start: current.size < offset ? 0 : offset }];
  const rest = rotated?.inode === inode && rotated.size > offset ? [{ file: rotated, start: offset }] : [];
  return [...rest, { file: current, start: 0 }];
}

function openLog(path: string): OpenLog | null {
  try {
    const descriptor = openSync(path, "r");
    const { ino, size } = fstatSync(descriptor);
    return { descriptor, inode: ino, size };
  } catch {
    return null;
  }
}
