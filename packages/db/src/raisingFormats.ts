import {
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  fsyncSync,
  openSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
} from "node:fs";
import { dirname } from "node:path";
import { closeDatabase, createDatabase, type Database } from "./database.ts";
import { foldLog } from "./foldLog.ts";

const COPY_SUFFIX = ".before-update";

/** A file can't be brought into the newest format, since its copy has no room. */
export class NoRoomForCopyError extends Error {
  override readonly name = "NoRoomForCopyError";
  readonly code = "NO_ROOM_FOR_COPY";

  constructor(path: string, bytes: number) {
    super(`Updating ${path} takes ${Math.ceil(bytes / 1e6)} MB of free space on its disk`);
  }
}

/**
 * Opens a file for the code that knows its formats up to `newest`. Before that raises an older one, the file is copied:
 * the version that does it may fail, and the one before can't read what it has left, and takes the copy. `readFormat`
 * gives 0 for an empty file.
 */
export function openForRaising(path: string, newest: number, readFormat: (database: Database) => number): Database {
  const database = createDatabase(path);
  let change: ((path: string) => void) | undefined;
  try {
    const format = readFormat(database);
    if (format > 0 && format < newest) change = keepCopy;
    else if (format > newest && existsSync(path + COPY_SUFFIX)) change = takeCopyBack;
  } catch (error) {
    closeDatabase(database);
    throw error;
  }
  if (!change) return database;
  closeDatabase(database);
  change(path);
  return createDatabase(path);
}

/** Once the version that has raised the format works, nobody goes back to the copy. */
export function dropCopy(path: string): void {
  rmSync(path + COPY_SUFFIX, { force: true });
}

function keepCopy(path: string): void {
  const copy = path + COPY_SUFFIX;
  // Of two updates that haven't proved themselves, the first has found what the proved version can read.
  if (existsSync(copy)) return;
  foldLog(path);
  const { size } = statSync(path);
  const { bavail, bsize } = statfsSync(dirname(path));
  if (size > bavail * bsize) throw new NoRoomForCopyError(path, size);
  const draft = `${copy}.draft`;
  try {
    copyFileSync(path, draft, constants.COPYFILE_FICLONE);
    const file = openSync(draft, "r+");
    fsyncSync(file);
    closeSync(file);
    renameSync(draft, copy);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

function takeCopyBack(path: string): void {
  // What stayed in the log would be played into the copy.
  foldLog(path);
  renameSync(path + COPY_SUFFIX, path);
}
