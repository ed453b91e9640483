import Sqlite from "better-sqlite3";

export type Database = Sqlite.Database;
export type Statement<Arguments extends unknown[] = unknown[], Row = unknown> = Sqlite.Statement<Arguments, Row>;

/** Opens a file for reading and writing, creating it when it is missing. ":memory:" opens none. */
export function createDatabase(path: string): Database {
  const database = new Sqlite(path);
  try {
    database.pragma("journal_mode = WAL");
    database.pragma("foreign_keys = ON");
  } catch (error) {
    database.close();
    throw error;
  }
  return database;
}

export function closeDatabase(database: Database): void {
  if (database.open) database.close();
}
