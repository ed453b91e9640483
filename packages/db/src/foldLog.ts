import { existsSync, rmSync } from "node:fs";
import { closeDatabase, createDatabase } from "./database.ts";

/**
 * Leaves a closed database as one file, so that it can be copied or moved. A log that stayed behind would be missing
 * from the copy, and SQLite would play it into the next file of that name.
 */
export function foldLog(path: string): void {
  if (!existsSync(path)) {
    removeSideFiles(path);
    return;
  }
  const database = createDatabase(path);
  try {
    database.pragma("wal_checkpoint(TRUNCATE)");
  } finally {
    closeDatabase(database);
  }
  // The last connection to close deletes the log.
  if (existsSync(`${path}-wal`)) throw new DatabaseInUseError();
}

/** What stands beside a database that is open or wasn't closed. */
export const SIDE_FILE_SUFFIXES = ["-wal", "-shm"];

/** Only for a database that is to go as well: its latest changes are in there. */
export function removeSideFiles(path: string): void {
  for (const suffix of SIDE_FILE_SUFFIXES) rmSync(path + suffix, { force: true });
}

class DatabaseInUseError extends Error {
  override readonly name = "DatabaseInUseError";
  readonly code = "DATABASE_IN_USE";

  constructor() {
    super("SQLite checkpoint is busy");
  }
}
