/*
 * Checks how the main database is opened and how the small stores behave on the handle it returns.
 * Tests that need earlier content build a file with raw SQL and then open it through
 * openMainDatabase; the others use ":memory:", which gives a test its own empty database with the
 * tables in place. Stores that order rows by time get a counter instead of the clock, so the
 * expected order is exact.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createDatabase } from "@korvane/db";
import { expect, test } from "vitest";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { createAppContextStateStore } from "./appContextStateStore.ts";
import { readCloseBehavior } from "./closeBehavior.ts";
import { createFavoritesStore } from "./favoritesStore.ts";
import { openMainDatabase } from "./mainDatabase.ts";
import { createProjectHistoryStore } from "./projectHistoryStore.ts";
import { loadWorkspaceSession } from "./workspaceSession.ts";

/**
 * The handle is closed before the path is returned, so the file can be read as plain bytes and
 * opened again.
 */
function fileWith(sql: string): string {
  const path = join(temporaryFolder(), "korvane.db");
  createDatabase(path).exec(sql).close();
  return path;
}

/**
 * Gives 1, 2, 3 and so on, so no two rows share a time and an expected lastUsed can be written
 * down.
 */
function ticking(): () => number {
  let time = 0;
  return () => ++time;
}

test("a newer database is refused and left as it was", () => {
  const path = fileWith("CREATE TABLE quorell_main_schema_metadata AS SELECT 1 AS id, 2 AS schema_version");
  const before = readFileSync(path);
  expect(() => openMainDatabase(path)).toThrow("Main database is newer than the current supported schema");
  // Comparing bytes catches a stray new table as well as a changed row.
  expect(readFileSync(path).equals(before)).toBe(true);
});

test("an older database keeps its snapshots under the renamed column", () => {
  // There is no metadata table here, so the version reads as undefined, and CREATE TABLE IF NOT
  // EXISTS leaves this table alone. The rename alone can give it a company_id.
  const path = fileWith(
    "CREATE TABLE workspace_session AS SELECT 'a1' AS account_id, 'c1' AS tenant_id, '[1]' AS snapshot_json",
  );
  const database = openMainDatabase(path);
  expect(loadWorkspaceSession(database, { accountId: "a1", companyId: "c1" })).toEqual([1]);
  expect(database.prepare("SELECT * FROM quorell_main_schema_metadata").all()).toEqual([{ id: 1, schema_version: 1 }]);
  database.close();
});

test("a damaged context row reads as nobody", () => {
  const database = openMainDatabase(":memory:");
  const store = createAppContextStateStore(database);
  store.write({ accountId: " a1 ", companyId: "c1" });
  expect(store.read()).toEqual({ accountId: "a1", companyId: "c1" });
  // The column is NOT NULL, so a blank text is damage that the table still admits.
  database.exec("UPDATE app_context_state SET company_id = ' '");
  expect(store.read()).toBeNull();
});

test("each company keeps its ten most recently used folders", () => {
  const history = createProjectHistoryStore(openMainDatabase(":memory:"), ticking());
  history.record("a1", "c2", "/other", "other");
  // Twelve uses of eleven folders: "a" comes back just before "k", which makes it second newest,
  // and "b" is the one that falls out.
  for (const name of "abcdefghijak") history.record("a1", "c1", `/${name}`, name);
  expect(history.list("a1", "c1").map(({ name }) => name)).toEqual([..."kajihgfedc"]);
  expect(history.list("a1", "c2")).toEqual([{ path: "/other", name: "other", lastUsed: 1 }]);
});

test("a favorite that is added again moves to the front with its new data", () => {
  const favorites = createFavoritesStore(openMainDatabase(":memory:"), ticking());
  favorites.add("a1", "c1", "dashboard", "d1", { name: "Old" });
  favorites.add("a1", "c1", "file", "f1", null);
  favorites.add("a1", "c1", "dashboard", "d1", { name: "New" });
  expect(favorites.list("a1", "c1").map(({ data }) => data)).toEqual([{ name: "New" }, null]);
  expect(favorites.list("a1", "c1", "file")).toMatchObject([{ itemId: "f1" }]);
});

// Without a stored choice, a seen hint means "hide" and no hint means "ask". A stored choice
// outranks the hint, and an unknown one falls back to "ask".
test.each([
  [{}, "ask"],
  [{ close_to_tray_hint_seen: "true" }, "hide"],
  [{ close_to_tray_hint_seen: "true", window_close_behavior: "quit" }, "quit"],
  [{ close_to_tray_hint_seen: "true", window_close_behavior: "other" }, "ask"],
])("with %j closing means %s", (preferences, behavior) => {
  const database = openMainDatabase(":memory:");
  for (const row of Object.entries(preferences))
    database.prepare("INSERT INTO desktop_preference VALUES (?, ?, 0)").run(row);
  expect(readCloseBehavior(database)).toBe(behavior);
});
