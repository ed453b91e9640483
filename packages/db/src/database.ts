import Sqlite from "better-sqlite3";

export type Database = Sqlite.Database;
export type Statement<Arguments extends unknown[] = unknown[], Row = unknown> = Sqlite.Statement<Arguments, Row>;

/** Opens a file for reading and writing, creating it when it is missing. ":memory:" opens none. */
export function createDatabase(path: string): Database {
  const database = new Sqlite(path);
  try {
    database.pragma("journal_mode = WAL");
    database.pragma("foreign_keys = ON");
    // What was deleted must not stay readable in the file: a backup of it may go to somebody else.
    database.pragma("secure_delete = ON");
    // A file may come from a backup: its views and triggers get no functions with side effects.
    // The binding adds defensive mode to every connection, so that no statement can rewrite the schema.
    database.pragma("trusted_schema = OFF");
  } catch (error) {
    database.close();
    throw error;
  }
  return database;
}

/** For a file that isn't ours to change, such as the earlier product's. A missing one is an error. */
export function openDatabaseReadOnly(path: string): Database {
  const database = new Sqlite(path, { readonly: true, fileMustExist: true });
  database.pragma("trusted_schema = OFF");
  return database;
}

export function hasTable(database: Database, name: string): boolean {
  return database.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(name) !== undefined;
}

export function closeDatabase(database: Database): void {
  if (database.open) database.close();
}
