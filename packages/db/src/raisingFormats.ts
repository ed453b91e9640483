import {
  closeSync,
  constants,
  copyFileSync,
  fsyncSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { closeDatabase, createDatabase, type Database } from "./database.ts";
import { foldLog } from "./foldLog.ts";

const COPY_SUFFIX = ".format-";

/** A file can't be brought into the newest format, since its copy has no room. */
class NoRoomForCopyError extends Error {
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
  let change: (() => void) | undefined;
  try {
    const format = readFormat(database);
    if (format > 0 && format < newest) change = () => keepCopy(path, format);
    else if (format > newest) {
      // Of several updates that have failed, the last may have found what only the one before it could read.
      const [copy] = copiesOf(path)
        .filter((it) => it.format <= newest)
        .sort((one, other) => other.format - one.format);
      if (copy) change = () => takeCopyBack(path, copy.path);
    }
  } catch (error) {
    closeDatabase(database);
    throw error;
  }
  if (!change) return database;
  closeDatabase(database);
  change();
  return createDatabase(path);
}

/** Once the version that has raised the format works, nobody goes back to a copy. Half a copy goes, too. */
export function dropCopies(path: string): void {
  for (const name of copyNamesOf(path)) rmSync(join(dirname(path), name));
}

/** Each is named after the format that it has, so that one which was left behind can't stand for a later one. */
function copiesOf(path: string): { path: string; format: number }[] {
  return copyNamesOf(path).flatMap((name) => {
    const format = Number(name.slice(basename(path + COPY_SUFFIX).length));
    return format > 0 ? { path: join(dirname(path), name), format } : [];
  });
}

function copyNamesOf(path: string): string[] {
  return readdirSync(dirname(path)).filter((name) => name.startsWith(basename(path + COPY_SUFFIX)));
}

function keepCopy(path: string, format: number): void {
  foldLog(path);
  const { size } = statSync(path);
  const { bavail, bsize } = statfsSync(dirname(path));
  if (size > bavail * bsize) throw new NoRoomForCopyError(path, size);
  const copy = path + COPY_SUFFIX + format;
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

function takeCopyBack(path: string, copy: string): void {
  // What stayed in the log would be played into the copy.
  foldLog(path);
  renameSync(copy, path);
  dropCopies(path);
}
