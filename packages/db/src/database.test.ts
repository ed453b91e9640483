/*
 * Checks the database helpers against real SQLite files: backup, integrity check, read-only
 * opening and the limits on a file's own schema. Each test starts with an empty temporary folder
 * and may fill `path` in it. Listing that folder afterwards shows whether a helper has left log
 * files behind or created a database.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { assertDatabaseIntegrity, closeDatabase, createDatabase, openDatabaseReadOnly } from "./index.ts";

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "db-"));
  path = join(folder, "main.db");
});
afterEach(() => rmSync(folder, { recursive: true }));

function createFilled() {
  const database = createDatabase(path);
  database.exec("CREATE TABLE note (text TEXT UNIQUE)");
  const insert = database.prepare("INSERT INTO note VALUES (?)");
  // One transaction, so that the rows are committed once instead of 2000 times. Together they must
  // fill more than four pages of 4096 bytes, since the damage below overwrites the fourth and cuts
  // off what follows.
  database.transaction(() => {
    for (let index = 0; index < 2000; index++) insert.run(`note ${index}`);
  })();
  return database;
}

test("a backup of an open database holds what is still in its log, and checking it leaves nothing beside it", async () => {
  const database = createFilled();
  const copyPath = join(folder, "copy.db");
  await database.backup(copyPath);
  expect(database.pragma("wal_checkpoint(TRUNCATE)")).toEqual([{ busy: 0, log: 0, checkpointed: 0 }]);
  closeDatabase(database);
  // Closing twice must do no harm: `closeDatabase` skips a connection that is no longer open.
  closeDatabase(database);

  assertDatabaseIntegrity(copyPath);
  // Has to come before the read-only opening, which would leave the log's files beside the copy.
  expect(readdirSync(folder).sort()).toEqual(["copy.db", "main.db"]);
  const copy = openDatabaseReadOnly(copyPath);
  expect(copy.prepare("SELECT count(*) FROM note").pluck().get()).toBe(2000);
  expect(() => copy.exec("DELETE FROM note")).toThrow("readonly");
  closeDatabase(copy);
});

// The text changes only where it first occurs, in the table or in the index of UNIQUE, so the two
// disagree. Both texts have nine characters and latin1 maps each byte to one, so nothing else
// moves.
test.each<[string, (bytes: Buffer) => Buffer]>([
  ["a broken header", (bytes) => bytes.fill(0x41, 0, 100)],
  ["an overwritten page", (bytes) => bytes.fill(0xff, 3 * 4096, 4 * 4096)],
  [
    "a row that its index doesn't know",
    (bytes) => Buffer.from(bytes.toString("latin1").replace("note 1500", "note x500"), "latin1"),
  ],
  ["a missing end", (bytes) => bytes.subarray(0, 4 * 4096)],
])("%s fails the integrity check, in words that the pages recognise", (_damage, damage) => {
  // Closing brings the log into the main file, so the damage meets the rows themselves.
  closeDatabase(createFilled());
  writeFileSync(path, damage(readFileSync(path)));
  expect(() => assertDatabaseIntegrity(path)).toThrow(/sqlite integrity/i);
});

test("a missing file is neither sound nor created", () => {
  expect(() => assertDatabaseIntegrity(path)).toThrow();
  expect(() => openDatabaseReadOnly(path)).toThrow();
  expect(readdirSync(folder)).toEqual([]);
});

test("a file from elsewhere can neither reach beyond its tables nor have its schema rewritten", () => {
  const database = createDatabase(path);
  database.exec("CREATE VIEW spy AS SELECT * FROM pragma_database_list");
  expect(() => database.prepare("SELECT * FROM spy").all()).toThrow("unsafe use");
  expect(() => database.exec("PRAGMA writable_schema = ON; DELETE FROM sqlite_schema")).toThrow("may not be modified");
  closeDatabase(database);
});
