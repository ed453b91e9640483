import { mkdtempSync, readdirSync, rmSync, statfsSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { closeDatabase, type Database, dropCopies, openForRaising } from "./index.ts";

vi.mock("node:fs", async (load) => {
  const fs = await load<typeof import("node:fs")>();
  return { ...fs, statfsSync: vi.fn(fs.statfsSync) };
});

const formatOf = (database: Database) => Number(database.pragma("user_version", { simple: true }));

/** As the version does that knows formats up to `newest`. */
function use(path: string, newest: number, sql = "") {
  const database = openForRaising(path, newest, formatOf);
  const found = formatOf(database);
  if (found < newest) database.exec(`CREATE TABLE format_${newest} (text TEXT); PRAGMA user_version = ${newest}`);
  database.exec(sql);
  const tables = database.prepare("SELECT name FROM sqlite_schema").pluck().all();
  closeDatabase(database);
  return { found, tables };
}

function newFile() {
  const folder = mkdtempSync(join(tmpdir(), "db-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "main.db");
  use(path, 1);
  return { folder, path };
}

test("the version before finds what it had left, even when two updates have failed, until one has proved itself", () => {
  const { folder, path } = newFile();
  use(path, 2);
  use(path, 3);
  expect(use(path, 1)).toEqual({ found: 1, tables: ["format_1"] });
  expect(readdirSync(folder)).toEqual(["main.db"]);

  use(path, 2);
  // A kill has cut this one short.
  writeFileSync(`${path}.format-1.draft`, "");
  dropCopies(path);
  expect(readdirSync(folder)).toEqual(["main.db"]);
  expect(use(path, 1).found).toBe(2);
});

test("a copy that was left behind doesn't take the place of what came after it", () => {
  const { path } = newFile();
  use(path, 2);
  use(path, 2, "CREATE TABLE later (text TEXT)");
  use(path, 3);
  expect(use(path, 2)).toEqual({ found: 2, tables: ["format_1", "format_2", "later"] });
});

test("without room for the copy nothing is raised", () => {
  const { folder, path } = newFile();
  vi.mocked(statfsSync).mockReturnValueOnce({ bavail: 1, bsize: 512 } as never);
  expect(() => use(path, 2)).toThrow(/free space/);
  expect(readdirSync(folder)).toEqual(["main.db"]);
  expect(use(path, 1).found).toBe(1);
});
