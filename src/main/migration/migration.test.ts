/*
 * Plays the startup migration through on a made-up machine, from the user's answer to the stores
 * and the state file it leaves. Most tests write an earlier profile, damage or change it, call
 * `start` once or more and then look at the stored state, the recorded dialogs and our databases.
 * Some also run our agent on the result, to see that a chat that came can be continued. The last
 * few call the checks of the source and the profile and the import of rows directly, without a
 * machine.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { createTestAgent, TEST_CONTEXT } from "@korvane/agent-core/testing";
import { closeDatabase, createDatabase } from "@korvane/db";
import { createTestShell } from "@korvane/shell/testing";
import { expect, onTestFinished, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { resolveUserDataPaths } from "../app/userDataPaths.ts";
import { transferJobs } from "../data-transfer/transferJobs.ts";
import { openMainDatabase } from "../storage/mainDatabase.ts";
import { loadWorkspaceSession } from "../storage/workspaceSession.ts";
import { findSourceObstacle, isProfileUsed } from "./checkLegacyMigrationCandidate.ts";
import { pictureOf, writeEarlierProfile, writeForeignCheckpoints } from "./earlierProfile.fixture.ts";
import { importLegacySnapshot } from "./legacyTables.ts";
import { runStartupMigrationPrompt } from "./startupMigrationPrompt.ts";

const RECURSIVE = { recursive: true } as const;
/**
 * The answers are button positions in the offer, so they have to follow the order in which it
 * shows its buttons.
 */
const MIGRATE = 0;
const START_FRESH = 1;
const QUIT = 2;
/** In the notice of the recovery profile. */
const OPEN_DATA = 0;

/** A machine with a home of its own. `start` goes as far as the migration phase. */
function machine() {
  const shell = createTestShell({ home: temporaryFolder() });
  const log = createRecordingLogger();
  const userDataDir = shell.app.path("userData");
  const paths = resolveUserDataPaths(userDataDir);
  // Handed to each `start` as the same object, so a test can change it between `machine()` and
  // `start`.
  const profile = { onRecoveryProfile: false, primaryUserDataDir: userDataDir, verifyRestoredData: false };
  const earlier = join(shell.app.path("appData"), "Quorell");
  // Lies directly in the user-data folder. It must exist before `storedState` is called, which
  // reads it anew each time.
  const statePath = join(userDataDir, "quorell-migration-v1.json");

  // The answer is laid ready before the prompt runs. Leave it out where no question is expected.
  // Several calls on one machine are several starts with the same folders.
  async function start(answer?: number) {
    if (answer !== undefined) await shell.test.answer("message", answer);
    // `outcome` changes only when `run` is called. "not run" therefore means that the start ended
    // before it, as after Quit.
    const bootstrap: Parameters<typeof runStartupMigrationPrompt>[0] & { outcome: unknown } = {
      phases: {},
      outcome: "not run",
      async run() {
        mkdirSync(userDataDir, { recursive: true });
        const sqlite = openMainDatabase(paths.dbPath);
        // A failure becomes the outcome instead of being thrown, so the database is still closed
        // and the test can look at the error. `undefined` means that the phase went through, or
        // that there was none.
        bootstrap.outcome = await bootstrap.phases.migration?.({ sqlite }).catch((error) => error);
        closeDatabase(sqlite);
      },
    };
    await runStartupMigrationPrompt(bootstrap, { shell, profile, channel: "prod", transferJobs, log });
    return bootstrap.outcome;
  }

  return {
    shell,
    log,
    profile,
    paths,
    earlier,
    start,
    statePath,
    storedState: () => JSON.parse(readFileSync(statePath, "utf8")),
  };
}

/**
 * Holds for the earlier home and for ours, as a store keeps its relative path when it moves.
 */
const companyFolderIn = (agentHome: string) => join(agentHome, "accounts/account-1/companies/company-1");

/**
 * Changes the store of company-1 in the given profile. The connection is closed again so that the
 * migration finds it at rest.
 */
function inStore(userDataDir: string, sql: string): void {
  const store = createDatabase(join(companyFolderIn(join(userDataDir, "korvane")), "store.sqlite"));
  store.exec(sql);
  closeDatabase(store);
}

test("an earlier profile moves in, its chats go on in our folder, and its own is as it was", async () => {
  const { earlier, start, paths, storedState } = machine();
  // The ids come in the order of `chats`. The third chat gets no checkpoints below, which makes it
  // the lost one.
  const [first = "", second = "", lost = ""] = await writeEarlierProfile({
    folder: earlier,
    chats: ["hello", "files", "hello"],
  });
  writeForeignCheckpoints(join(companyFolderIn(join(earlier, "korvane")), "checkpoints.sqlite"), [first, second]);
  // This chat's files lie in the earlier product's folder.
  inStore(
    earlier,
    `UPDATE session SET workspace_scope = 'project', workspace_root = '${earlier}/work' WHERE id = '${second}'`,
  );
  // Taken after the setup has made its own changes, or these would look like the migration's.
  const before = pictureOf(earlier);

  expect(await start(MIGRATE)).toBeUndefined();

  // Compared here and again at the end: first for the migration itself, then for the agent, which
  // would write into the earlier folder if a workspace still pointed there.
  expect(pictureOf(earlier)).toEqual(before);
  expect(storedState()).toMatchObject({ status: "complete", completedAt: expect.any(Number) });
  const database = openMainDatabase(paths.dbPath);
  expect(loadWorkspaceSession(database, TEST_CONTEXT)).toEqual({ tabs: [] });
  closeDatabase(database);

  const agent = createTestAgent({ home: paths.korvaneHome });
  // Registered at once, so the agent is also stopped when an expectation below fails.
  onTestFinished(agent.kill);
  const window = await agent.signIn();
  for (const sessionId of [first, second]) {
    await window.run("files", { sessionId });
    // One turn came with the chat and `run` adds one: 1 + 1 = 2.
    expect((await window.snapshot(sessionId)).turns).toHaveLength(2);
  }
  // The session was left out of the store altogether, not brought as a chat that fails when
  // opened.
  await expect(window.snapshot(lost)).rejects.toThrow("Unknown session");
  expect(pictureOf(earlier)).toEqual(before);
});

test("a store in another shape gives what ours can hold, and one without checkpoints is left out", async () => {
  const { earlier, start, paths, log } = machine();
  const [sessionId = ""] = await writeEarlierProfile({ folder: earlier });
  const bolt = { accountId: "account-1", companyId: "company-2" };
  await writeEarlierProfile({ folder: earlier, context: bolt, chats: ["hello", "hello"] });
  // Without this file none of the two chats of company-2 can go on. They are the `skippedSessions:
  // 2` below, and their store the skipped one.
  rmSync(join(earlier, "korvane/accounts/account-1/companies/company-2/checkpoints.sqlite"));
  // Leaves a `session` table with few of our columns, a NULL in one and a column we don't know,
  // and takes a whole optional table away.
  inStore(
    earlier,
    `CREATE TABLE other AS SELECT id, title, NULL AS archived, 'x' AS unknown FROM session;
     DROP TABLE session; ALTER TABLE other RENAME TO session; DROP TABLE session_compaction;`,
  );

  expect(await start(MIGRATE)).toBeUndefined();

  const summary = {
    discoveredStores: 2,
    migratedStores: 1,
    skippedStores: 1,
    skippedSessions: 2,
    sessions: 1,
    turns: 1,
  };
  // Without its braces the text is a run of pairs that can be found inside the longer summary,
  // where `messages` and `messageParts` follow. It matches only while the keys here stand in the
  // order of the summary in `migrateConversationStores`.
  expect(JSON.stringify(log.lines)).toContain(JSON.stringify(summary).slice(1, -1));
  const agent = createTestAgent({ home: paths.korvaneHome });
  onTestFinished(agent.kill);
  const window = await agent.signIn();
  await window.run("go on", { sessionId });
  expect((await window.snapshot(sessionId)).turns).toHaveLength(2);
});

test("what the earlier product wrote last, and had still in its log when it was killed, comes too", async () => {
  const { earlier, start, paths } = machine();
  await writeEarlierProfile({ folder: earlier });
  const databasePath = join(earlier, "quorell.db");
  const database = createDatabase(databasePath);
  // The second favorite's data, `[`, is no valid JSON. It must stay away without keeping the first
  // from coming, so only `b1` is expected.
  database.exec(
    "INSERT INTO favorites VALUES (1, 'a', 'c', 'board', 'b1', '{}', 3), (2, 'a', 'c', 'board', 'b2', '[', 3)",
  );
  // Read while the connection is open: closing the last one moves the log into the database and
  // removes the `-wal` file.
  const left = ["", "-wal"].map((suffix) => [databasePath + suffix, readFileSync(databasePath + suffix)] as const);
  closeDatabase(database);
  // Puts both files back as they were before the close, which is what a killed process leaves. The
  // new rows may then be in the log alone.
  for (const [path, content] of left) writeFileSync(path, content);
  const before = pictureOf(earlier);

  await start(MIGRATE);

  expect(pictureOf(earlier)).toEqual(before);
  const ours = openMainDatabase(paths.dbPath);
  expect(ours.prepare("SELECT item_id FROM favorites").pluck().all()).toEqual(["b1"]);
  closeDatabase(ours);
});

test("the offer is repeated after Quit and after a crash, after a failure, and never after an answer", async () => {
  const { shell, earlier, start, statePath, storedState } = machine();
  await writeEarlierProfile({ folder: earlier, chats: [] });
  // Quit ends the start before the bootstrap runs. The state stays at "discovered", so the next
  // start asks again.
  expect(await start(QUIT)).toBe("not run");
  expect([shell.exitCode(), storedState().status]).toEqual([0, "discovered"]);

  // Carries the prefix of a staging folder, so the next start must take it for a leftover and
  // remove it.
  const leftOver = join(dirname(statePath), "korvane-agent-store-x");
  mkdirSync(leftOver);
  // Each round writes the state that a process killed at that point would leave. Quit as the
  // answer shows that the offer came again and lets the next round begin without a migration.
  for (const status of ["confirmed", "importing"]) {
    writeFileSync(statePath, JSON.stringify({ ...storedState(), status }));
    expect(await start(QUIT)).toBe("not run");
  }
  // Speaks for the last round, "importing": the unfinished try was noted as a failure that can be
  // repeated.
  expect(storedState()).toMatchObject({ status: "failed-retryable", failure: { code: "interrupted" } });
  expect(existsSync(leftOver)).toBe(false);

  expect(await start(START_FRESH)).toBeUndefined();
  // The record keeps the dialogs of earlier starts, so only an unchanged count shows that the last
  // start asked nothing.
  const asked = (await shell.test.recorded()).length;
  expect(await start()).toBeUndefined();
  expect((await shell.test.recorded()).length).toBe(asked);
});

test("a damaged table keeps no chat away; what is missing is said, and comes at another start", async () => {
  const { shell, earlier, start, paths, storedState } = machine();
  const [first = ""] = await writeEarlierProfile({ folder: earlier });
  const other = { accountId: "account-1", companyId: "company-2" };
  const [second = ""] = await writeEarlierProfile({ folder: earlier, context: other });
  // The contents are kept in memory so that the same files can be made whole again for the second
  // start.
  const damaged = [
    join(earlier, "quorell.db"),
    join(earlier, "korvane/accounts/account-1/companies/company-2/store.sqlite"),
  ].map((path) => ({ path, content: readFileSync(path) }));
  // Cut short, not deleted: both are still found as sources and fail only when they are read.
  for (const { path } of damaged) truncateSync(path, 5000);

  expect(await start(MIGRATE)).toBeInstanceOf(Error);
  expect(storedState()).toMatchObject({ status: "failed-retryable", failure: { code: "migration-failed" } });
  // The last dialog is the notice, as the offer came before it. In the pattern `.` doesn't match a
  // line break, so the favorites and the company must stand on two lines, in this order.
  expect((await shell.test.recorded()).at(-1)).toMatchObject({
    data: {
      message: "1 conversation was copied from Quorell. Missing:",
      detail: expect.stringMatching(/favorites: their database.*\n.*The conversations of 1 company/),
    },
  });

  // Meanwhile people work in the company whose chats are missing.
  const agent = createTestAgent({ home: paths.korvaneHome });
  const window = await agent.signIn();
  expect((await window.snapshot(first)).turns).toHaveLength(1);
  await agent.ask("unloadContext");
  const elsewhere = await agent.signIn(other);
  // Gives company-2 a store of ours before its old chats have come. The next start therefore has
  // to join them to it instead of moving a folder into place.
  const { sessionId: ours } = await elsewhere.run("hello");
  await agent.ask("unloadContext");
  // Stopped here and not at the end of the test, since the next start writes to the stores this
  // agent had open.
  agent.kill();
  for (const { path, content } of damaged) writeFileSync(path, content);

  // The chats of company-1 are in place from the first try and are left alone; those of company-2
  // are added.
  expect(await start(MIGRATE)).toBeUndefined();
  expect(storedState()).toMatchObject({ status: "complete" });
  const database = openMainDatabase(paths.dbPath);
  expect(loadWorkspaceSession(database, TEST_CONTEXT)).toEqual({ tabs: [] });
  closeDatabase(database);
  const later = createTestAgent({ home: paths.korvaneHome });
  onTestFinished(later.kill);
  const again = await later.signIn(other);
  // Our own chat and the one that joined it both had one turn, so each has two after another
  // `run`.
  for (const sessionId of [ours, second]) {
    await again.run("go on", { sessionId });
    expect((await again.snapshot(sessionId)).turns).toHaveLength(2);
  }
});

// The second column names the companies whose stores were in place when the process was killed.
// There are none before "importing", as the stores are moved in that status.
test.each([
  ["confirmed", []],
  ["exporting", []],
  ["importing", ["company-1"]],
  ["verifying", ["company-1", "company-2"]],
])("killed while %s, it brings every chat at the next start", async (status, arrived) => {
  const { earlier, start, paths, statePath, storedState } = machine();
  const companies = ["company-1", "company-2"];
  const chats: string[][] = [];
  for (const companyId of companies) {
    chats.push(await writeEarlierProfile({ folder: earlier, context: { accountId: "account-1", companyId } }));
  }
  // What such a kill leaves: a main database, and the stores that were in their place by then.
  await start(MIGRATE);
  const folderOf = (companyId: string) => join(paths.korvaneHome, "accounts/account-1/companies", companyId);
  // A full migration is partly undone. For "importing" with `["company-1"]`, the folder of
  // company-2 is removed and that of company-1 stays.
  for (const companyId of companies.filter((id) => !arrived.includes(id))) rmSync(folderOf(companyId), RECURSIVE);
  // Replaces the "complete" that the full run has stored; otherwise the next start would have
  // nothing to do.
  writeFileSync(statePath, JSON.stringify({ schemaVersion: 1, channel: "prod", status, updatedAt: 1 }));

  expect(await start(MIGRATE)).toBeUndefined();
  expect(storedState().status).toBe("complete");
  const stored = companies.map((companyId) => {
    const store = createDatabase(join(folderOf(companyId), "store.sqlite"));
    const ids = store.prepare("SELECT session_id FROM turn").pluck().all();
    closeDatabase(store);
    return ids;
  });
  // Each chat has one turn, so the session ids of the turns are the ids of the chats. A missing
  // chat or a doubled turn would make the lists differ.
  expect(stored).toEqual(chats);
});

test("on the recovery profile the user is told where the data is, in their language, and offered nothing", async () => {
  const { shell, earlier, start, profile } = machine();
  await writeEarlierProfile({ folder: earlier, chats: [] });
  // Has to be set before `start`, which passes this same object on.
  profile.onRecoveryProfile = true;
  await shell.test.set({ locale: "zh-TW" });
  expect(await start(OPEN_DATA)).toBeUndefined();
  // Compares the whole list, so a further dialog, such as the offer, would fail the test.
  expect(await shell.test.recorded()).toMatchObject([
    { kind: "dialog", data: { title: "已进入安全恢复环境" } },
    { kind: "opened", data: { path: profile.primaryUserDataDir } },
  ]);
});

test("data without room is told of once, and offered as soon as there is room", async () => {
  const { shell, earlier, start, storedState } = machine();
  await writeEarlierProfile({ folder: earlier });
  const database = join(earlier, "quorell.db");
  const { size } = statSync(database);
  // Makes the file 4 TiB long without writing to it. File systems with sparse files store no data
  // for the added part, so only the size that is read grows.
  truncateSync(database, 2 ** 42);
  for (const _ of ["first", "second"]) expect(await start()).toBeUndefined();
  // The notice may come after `start` has returned, so the test waits for it. Two starts must
  // still leave one record.
  await expect.poll(async () => JSON.stringify(await shell.test.recorded())).toContain("not enough free disk space");
  expect(await shell.test.recorded()).toHaveLength(1);

  // Back at the old length the file has its first content again, as only the end was added and cut
  // off.
  truncateSync(database, size);
  await start(MIGRATE);
  expect(storedState()).toMatchObject({ status: "complete" });
});

test("Start fresh is remembered", async () => {
  const { earlier, start, storedState } = machine();
  await writeEarlierProfile({ folder: earlier, chats: [] });
  expect(await start(START_FRESH)).toBeUndefined();
  // Compares the whole state, so a `failure` or a `completedAt` left in it would fail the test.
  expect(storedState()).toEqual({
    schemaVersion: 1,
    channel: "prod",
    status: "declined",
    updatedAt: expect.any(Number),
  });
});

// For a source of five bytes the bound is 10 + 64 × 1024 × 1024 = 67,108,874 free bytes. Exactly
// that passes and 67,108,873 is refused. In the third case there is room enough, but a file of
// length 0 doesn't count as a source.
test.each([
  ["has exactly the room", null, () => {}, 0n],
  ["lacks one byte of room", "insufficient-space", () => {}, -1n],
  ["finds an empty database", "no-source", (source: string) => truncateSync(source), 0n],
])("a profile that %s: %s", (_, obstacle, prepare, moreBytes) => {
  const [target, source] = [temporaryFolder(), join(temporaryFolder(), "quorell.db")];
  writeFileSync(source, "12345");
  prepare(source);
  expect(findSourceObstacle(source, target, () => 10n + 64n * 1024n * 1024n + moreBytes)).toBe(obstacle);
});

test("logs don't make a profile a used one, a test tag does", () => {
  const target = temporaryFolder();
  mkdirSync(join(target, "logs"));
  expect(isProfileUsed(target)).toBe(false);
  // The file is empty, so its being there is enough to make the profile a used one.
  writeFileSync(join(target, "test-tag.json"), "");
  expect(isProfileUsed(target)).toBe(true);
});

test("of a row that both have, the newer one stays, and of a favorite ours", () => {
  const database = openMainDatabase(":memory:");
  const owner = { account_id: "a", company_id: "c" };
  // One `time` fills the time column of all three tables, so the rows of a call are equally old
  // and differ only in the rule for their table.
  const rows = (text: string, time: number) => ({
    workspace_session: [{ ...owner, snapshot_json: text, updated_at: time }],
    chat_project_history: [{ ...owner, path: "/p", name: text, last_used: time }],
    favorites: [{ ...owner, item_type: "t", item_id: "i", data: text, created_at: time }],
  });
  // The order matters, as all three go into one database: time 2 finds it empty, 1 is older than
  // what is there, 3 is newer.
  const imported = [rows("first", 2), rows("older", 1), rows("newer", 3)].map((each) =>
    importLegacySnapshot(database, each),
  );
  // Per import: session, project, favorite. The second changes nothing, as 1 < 2. The third
  // replaces the first two rows, as 3 > 2, but not the favorite, for which the time doesn't count.
  expect(imported.map((counts) => Object.values(counts))).toEqual([
    [1, 1, 1],
    [0, 0, 0],
    [1, 1, 0],
  ]);
  const stored = ["snapshot_json FROM workspace_session", "name FROM chat_project_history", "data FROM favorites"];
  expect(stored.map((query) => database.prepare(`SELECT ${query}`).pluck().get())).toEqual(["newer", "newer", "first"]);
});
