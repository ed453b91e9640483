/*
 * Tests how the agent's two database files are opened, upgraded and, when damaged or foreign,
 * replaced. A test prepares files on disk, lets an agent sign in or bootstraps them directly, and
 * then looks at the files or at what the agent answers. The helpers write a store that stopped at
 * the first step and read a store's schema, so that states before and after can be compared.
 */
import { mkdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { assertDatabaseIntegrity, closeDatabase, createDatabase, type Database } from "@korvane/db";
import { expect, test } from "vitest";
import { companyFolderIn, freshHome, signedInAgent } from "../../testing/testAgent.fixture.ts";
import { bootstrapAgentDatabase, closeAgentDatabases, openAgentDatabases, STORE_STEPS } from "./agentDatabases.ts";

/**
 * Closes the database even when the work throws, so that no connection of the helper is left open
 * while the agent uses the file.
 */
function inStore<Result>(home: string, work: (store: Database) => Result): Result {
  const store = createDatabase(join(companyFolderIn(home), "store.sqlite"));
  try {
    return work(store);
  } finally {
    closeDatabase(store);
  }
}

/** A home whose store an earlier version wrote. */
function homeAtFirstStep(alsoRun = ""): string {
  const home = freshHome();
  mkdirSync(companyFolderIn(home), { recursive: true });
  // Only the first step is run and the version says 1, so the later steps are still to come. The
  // agent row is already the default one, which keeps `ensureDefaultAgent` from adding its own.
  // `alsoRun` stands last and can therefore change the version again.
  inStore(home, (store) =>
    store.exec(`${STORE_STEPS[0]} PRAGMA user_version = 1;
      INSERT INTO agent VALUES ('main', 'Korvane', 1, '/old/workspace');
      INSERT INTO session (id, agent_id, title, status) VALUES ('old', 'main', 'From before', 'completed');
      INSERT INTO setting VALUES ('timezone', '"Asia/Shanghai"'); ${alsoRun}`),
  );
  return home;
}

const bootstrap = (home: string) =>
  bootstrapAgentDatabase(join(companyFolderIn(home), "store.sqlite"), join(home, "checkpoints.sqlite"));

/**
 * Covers the version and the text of each CREATE statement, but no rows. Sorting by name makes the
 * order of creation irrelevant.
 */
const shapeOf = (home: string) =>
  inStore(home, (store) => ({
    version: store.pragma("user_version", { simple: true }),
    schema: store.prepare("SELECT name, sql FROM sqlite_schema ORDER BY name").all(),
  }));

test("a store of the first step keeps its rows, gets no demo data, and ends up shaped like a new one", async () => {
  const { agent, home, window } = await signedInAgent({ home: homeAtFirstStep(), seed: "demo" });
  // Nobody has noted whether the old chat holds text from outside.
  await window.answer(await window.run("remember the upgrade", { sessionId: "old" }));
  // `toMatchObject` wants arrays of equal length, so the lists of one item also prove that the
  // demo seed added nothing.
  expect([
    await window.control("session", "list", {}),
    await window.control("agent", "list", {}),
    await window.control("memory", "list", {}),
    await window.control("preference", "update", { uiLocale: "en" }),
  ]).toMatchObject([
    { data: { items: [{ id: "old", name: "From before" }] } },
    { data: { items: [{ id: "main", isDefault: true, tools: [] }] } },
    { data: { items: [{ content: "the upgrade" }] } },
    { data: { timezone: "Asia/Shanghai" } },
  ]);
  await agent.ask("unloadContext");
  assertDatabaseIntegrity(join(companyFolderIn(home), "store.sqlite"));

  const newHome = freshHome();
  bootstrap(newHome);
  bootstrap(home);
  // The new store ran all steps from zero, the old one only those after the first. Both must end
  // with the same version and the same schema text.
  expect(shapeOf(home)).toEqual(shapeOf(newHome));
});

test("each change is on the disk before anybody is told of it", () => {
  const home = freshHome();
  const databases = openAgentDatabases(join(home, "store.sqlite"), join(home, "checkpoints.sqlite"));
  // SQLite reports the setting as a number, and 2 is FULL. It belongs to the connection and isn't
  // kept in the file, so it has to be read from the store that was just opened.
  const FULL = 2;
  expect(databases.store.pragma("synchronous", { simple: true })).toBe(FULL);
  closeAgentDatabases(databases);
});

// In the first case a later step meets a table that already exists. The missing steps and the new
// version share one transaction, so all of it is rolled back and the version stays 1. In the
// second, 99 is more than the number of steps, which is refused before any step runs.
test.each([
  ["whose upgrade fails half-way", "CREATE TABLE channel (id TEXT);", "already exists"],
  ["of a newer version", "PRAGMA user_version = 99;", "newer version"],
])("a store %s is refused, and left as it was", (_, spoiling, message) => {
  const home = homeAtFirstStep(spoiling);
  const before = shapeOf(home);
  expect(() => bootstrap(home)).toThrow(message);
  expect(shapeOf(home)).toEqual(before);
});

// With SQLite's default pages of 4096 bytes, the cut leaves the first page and 904 bytes of the
// second. The overwriting hits bytes 4096 to 12287, the second and third pages, and leaves the
// header on the first whole.
test.each([
  ["is no database", (path: string) => writeFileSync(path, "damaged")],
  ["is cut off", (path: string) => truncateSync(path, 5000)],
  ["has a page overwritten", (path: string) => writeFileSync(path, readFileSync(path).fill(7, 4096, 12_288))],
])("a checkpoint file that %s is set aside, and its chats go on", async (_, spoil) => {
  const { home, agent, window } = await signedInAgent();
  const { sessionId } = await window.run("hello");
  await agent.ask("unloadContext");
  const path = join(companyFolderIn(home), "checkpoints.sqlite");
  spoil(path);
  // Read before the next sign-in moves the file, to show below that it was renamed with its bytes
  // unchanged.
  const damaged = readFileSync(path);
  const again = await agent.signIn();
  await again.run("go on", { sessionId });
  // Both turns are there because they are kept in the store; the checkpoints only tell how far a
  // turn had come.
  expect((await again.snapshot(sessionId)).turns).toHaveLength(2);
  expect(readFileSync(`${path}.damaged`)).toEqual(damaged);
});

test("a chat whose checkpoints another agent wrote goes on, and is deleted from all of them", async () => {
  const { home, agent, window } = await signedInAgent();
  const { sessionId } = await window.run("hello");
  await agent.ask("unloadContext");
  const path = join(companyFolderIn(home), "checkpoints.sqlite");
  rmSync(path);
  const foreign = createDatabase(path);
  // This `checkpoints` table lacks `turn_id` and `state`, which is how `openCheckpoints` tells a
  // foreign file and renames both tables. Version 7 is above the single checkpoint step, so the
  // file would be refused as too new if the version weren't set back to 0. The row of `other`
  // shows that deleting one chat spares the rest.
  foreign.exec(`CREATE TABLE checkpoints (
      thread_id TEXT NOT NULL, checkpoint_ns TEXT NOT NULL, checkpoint BLOB NOT NULL, PRIMARY KEY (thread_id, checkpoint_ns));
    CREATE TABLE writes (task TEXT NOT NULL);
    INSERT INTO checkpoints VALUES ('${sessionId}', '', x'00'), ('other', '', x'00');
    PRAGMA user_version = 7;`);
  closeDatabase(foreign);

  const again = await agent.signIn();
  await again.run("go on", { sessionId });
  expect((await again.snapshot(sessionId)).turns).toHaveLength(2);
  await again.control("session", "delete", { id: sessionId });
  await agent.ask("unloadContext");
  const left = createDatabase(path);
  // Looks in the renamed table and in the agent's own, since the continued chat may have rows in
  // both.
  const threads = "SELECT thread_id FROM earlier_checkpoints UNION ALL SELECT thread_id FROM checkpoints";
  expect(left.prepare(threads).pluck().all()).toEqual(["other"]);
  closeDatabase(left);
});
