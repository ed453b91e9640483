import type { Database } from "@korvane/db";

/** A database from outside must not act by itself when it is written to. Ours have no triggers. */
export function dropTriggers(database: Database): void {
  const names = database.prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'trigger'").pluck().all();
  for (const name of names) database.exec(`DROP TRIGGER "${String(name).replaceAll('"', '""')}"`);
}
