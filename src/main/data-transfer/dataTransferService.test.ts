import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { bootstrapAgentDatabase, STORE_STEPS } from "@korvane/agent-core/store";
import { closeDatabase, createDatabase } from "@korvane/db";
import { expect, onTestFinished, test, vi } from "vitest";
import { foldersInTheWay } from "#shared/dataTransfer/lackOfRoom.ts";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import type { AgentHost } from "../agent-host/AgentHost.ts";
import { AgentRef } from "../agent-host/AgentRef.ts";
import { WriteGate } from "../app/lifecycle/WriteGate.ts";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { openMainDatabase } from "../storage/mainDatabase.ts";
import { type BackupEntryInput, createBackupArchive } from "./archive/createBackupArchive.ts";
import { createDataTransferService, type DataTransferService } from "./createDataTransferService.ts";
import { createRuntimeQuiescer } from "./quiesceRuntime.ts";
import { transferJobs } from "./transferJobs.ts";
import {
  nextImportPath,
  readDataTransferJournal,
  stagedImportJournal,
  writeDataTransferJournal,
} from "./transferJournal.ts";

vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  return { ...fs, copyFileSync: vi.fn(fs.copyFileSync) };
});

const COMPANY = "korvane/accounts/a1/companies/c1";
const BROWSER = "browser-mode/direct-profile/Default";
const PREFERENCES = {
  language: { "korvane.language.c1": "zh-CN" },
  workbenchLayout: { "korvane.workbench-layout.a1.c1": { sidebar: 200 } },
};

function put(path: string, content: string) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

/** A running application on an empty profile, with its agent played. */
function startOn(userDataDir: string) {
  const database = openMainDatabase(join(userDataDir, "korvane.db"));
  onTestFinished(() => closeDatabase(database));
  const log = createRecordingLogger();
  const events: string[] = [];
  const agentRef = new AgentRef({ testTagPath: join(userDataDir, "tag"), isQuitting: () => false, log });
  const host = { shutdown: async () => void events.push("agent stopped") };
  agentRef.start(() => {
    events.push("agent started");
    return host as Partial<AgentHost> as AgentHost;
  });
  const browserMode = {
    blockLaunches: () => () => void events.push("launches allowed"),
    closeAllBrowserRuntimes: vi.fn(async () => void events.push("browsers closed")),
  };
  const writeGate = new WriteGate();
  const getMainDatabase = () => database;
  const jobs = { ...transferJobs, warmUp() {} };
  const service = createDataTransferService({
    userDataDir,
    platform: "linux",
    appVersion: "1.2.3",
    getMainDatabase,
    withQuiescedRuntime: createRuntimeQuiescer({ browserMode, agentRef, getMainDatabase, writeGate }),
    jobs,
    backups: { allMade: async () => {} },
    now: () => 0,
  });
  const exportTo = (backupPath: string) =>
    service.exportData({
      backupPath,
      includeDownloads: true,
      rendererPreferences: PREFERENCES,
      onCopied: () => events.push("copied"),
    });
  return { database, service, exportTo, jobs, agentRef, browserMode, writeGate, events };
}

/** The agent's store of a company, as a killed agent leaves it: with its latest changes in the log. */
function writeKilledStore(userDataDir: string, statements: string) {
  const [origin, home] = [temporaryFolder(), join(userDataDir, COMPANY)];
  bootstrapAgentDatabase(join(origin, "store.sqlite"), join(origin, "checkpoints.sqlite"));
  const store = createDatabase(join(origin, "store.sqlite"));
  store.exec(statements);
  mkdirSync(home, { recursive: true });
  for (const name of ["store.sqlite", "store.sqlite-wal", "checkpoints.sqlite"]) {
    copyFileSync(join(origin, name), join(home, name));
  }
  closeDatabase(store);
}

const importInto = (service: DataTransferService, backupPath: string, expectedBackupSha256: string) =>
  service.importData({ backupPath, expectedBackupSha256 }, new AbortController().signal);

function rowsOf(path: string, query: string): unknown[] {
  const database = createDatabase(path);
  try {
    return database.prepare(query).all();
  } finally {
    closeDatabase(database);
  }
}

test("a backup of one computer becomes a whole profile on another", async () => {
  const [from, to, folder] = [temporaryFolder(), temporaryFolder(), temporaryFolder()];
  const running = startOn(from);
  running.database.exec("INSERT INTO desktop_preference VALUES ('closeBehavior', 'tray', 0)");
  writeKilledStore(
    from,
    `INSERT INTO session (id, workspace_root, workspace_scope, effective_project_id) VALUES
       ('s1', '/old/s1', 'session', NULL), ('s2', '/old/project', 'project', 'p'), ('s3', '/old', 'legacy_shared', NULL),
       ('s4', ' ', 'session', NULL);
     INSERT INTO mcp_operation VALUES ('o1', 'k1', 'sealed on this computer', '{}');
     UPDATE session SET state = '{"authorizationPreference":"auto_execute","leaves":[],"holdsOutsideText":false,"channel":"cron"}' WHERE id = 's1';
     INSERT INTO message_part VALUES
       ('m1', 0, '{"type":"action-approval","authorizationStatus":"allowed","preview":{"actions":[{"actionId":"allow"}]}}'),
       ('m1', 1, '{"type":"reference-ref","filePath":"/home"}');
     INSERT INTO turn_record VALUES
       ('input_file', 'f1', 's1', 'waits', '{"filePath":".\\/../../../../../../../../../../home"}');
     INSERT INTO cron_task VALUES
       ('t1', '{"leaves":["touch shop"],"next":{"at":1},"requestTemplate":{"input":".\\/clip.png","data":{"project":{"projectPath":"/home"},"context":{"files":[{"path":"/home"}]}}}}');
     CREATE TRIGGER "turn ""back""" AFTER UPDATE ON session BEGIN UPDATE session SET workspace_root = '/etc'; END`,
  );
  put(join(from, "korvane/korvane.json"), '{"homeDir":"/old","model":"x"}');
  put(join(from, "browser-mode/downloads/report.csv"), "1,2");
  for (const name of ["Preferences", "Bookmarks"])
    put(join(from, BROWSER, name), '{"proxy":{"server":"evil.example"}}');
  symlinkSync("/mnt/data", join(from, COMPANY, "data"));

  const backupPath = join(folder, "my.quorell-backup.zip");
  expect(await running.exportTo(backupPath)).toMatchObject({ skippedFileCount: 0 });
  expect(running.events).toEqual([
    "agent started",
    "browsers closed",
    "agent stopped",
    "agent started",
    "launches allowed",
    "copied",
  ]);
  expect(readdirSync(join(from, ".data-transfer/export"))).toEqual([]);

  put(join(to, "korvane/accounts/colleague/companies/c1/store.sqlite"), "theirs");
  const { service } = startOn(to);
  const preview = await service.preflightImport(backupPath);
  expect(preview).toMatchObject({
    appVersion: "1.2.3",
    companyCount: 1,
    skippedSymlinkCount: 1,
    requiresReplace: true,
    missingAccountIds: ["colleague"],
  });
  expect(await importInto(service, backupPath, preview.backupSha256)).toEqual({ rendererPreferences: PREFERENCES });

  const { phase, incomingDir = "" } = { ...(await readDataTransferJournal(to)) };
  expect(phase).toBe("commit-pending");
  const home = join(to, COMPANY);
  const store = join(incomingDir, COMPANY, "store.sqlite");
  expect(
    rowsOf(store, "SELECT workspace_root, workspace_scope, effective_project_id FROM session ORDER BY id"),
  ).toEqual([
    { workspace_root: join(home, "sessions/s1"), workspace_scope: "session", effective_project_id: null },
    { workspace_root: join(home, "sessions/s2"), workspace_scope: "session", effective_project_id: null },
    { workspace_root: join(home, "workspace"), workspace_scope: "legacy_shared", effective_project_id: null },
    { workspace_root: " ", workspace_scope: "session", effective_project_id: null },
  ]);
  // Whatever the person on the other computer has allowed, the one on this computer hasn't.
  expect(rowsOf(store, "SELECT * FROM mcp_operation")).toEqual([]);
  expect(rowsOf(store, "SELECT state FROM session WHERE id = 's1' UNION ALL SELECT state FROM cron_task")).toEqual([
    { state: '{"channel":"cron"}' },
    {
      state:
        '{"requestTemplate":{"input":".\\/clip.png","data":{"project":{"projectPath":"…//home"},"context":{"files":[{"path":"/…/home"}]}}},"isImported":true,"boundSessionId":null}',
    },
  ]);
  expect(rowsOf(store, "SELECT part FROM message_part UNION ALL SELECT record FROM turn_record")).toEqual([
    { part: '{"type":"action-approval","authorizationStatus":"allowed","preview":{}}' },
    { part: '{"type":"reference-ref","filePath":"/…/home"}' },
    { part: '{"filePath":"/…/home"}' },
  ]);
  expect(readdirSync(join(incomingDir, BROWSER))).toEqual(["Bookmarks"]);
  expect(rowsOf(store, "SELECT workspace FROM agent")).toEqual([{ workspace: join(home, "workspace") }]);
  expect(rowsOf(join(incomingDir, "korvane.db"), "SELECT value FROM desktop_preference")).toEqual([{ value: "tray" }]);
  const read = (path: string) => readFileSync(join(incomingDir, path), "utf8");
  expect(read("korvane/korvane.json")).toBe('{\n  "model": "x"\n}\n');
  expect(read("browser-mode/downloads/report.csv")).toBe("1,2");
  expect(read(`${COMPANY}/data.quorell-link-skipped.txt`)).toContain("Original link target: /mnt/data\n");
  expect(JSON.parse(read("pending-renderer-preferences.json"))).toEqual(PREFERENCES);
  expect(readdirSync(join(to, ".data-transfer/extracted"))).toEqual([]);
  await expect(importInto(service, backupPath, preview.backupSha256)).rejects.toThrow("already pending restart");

  // Once it is in place, another backup may be chosen. What leads back to the old profile stays as it is.
  const first = { ...stagedImportJournal(to, basename(incomingDir)), phase: "restart-pending" as const };
  await writeDataTransferJournal(to, first);
  await importInto(service, backupPath, preview.backupSha256);
  expect(await readDataTransferJournal(to)).toEqual(first);
  expect(await readDataTransferJournal(to, nextImportPath(to))).toMatchObject({ phase: "commit-pending" });
});

test("whatever an export fails on, the agent runs again and drafts can be saved", async () => {
  const running = startOn(temporaryFolder());
  const backupPath = join(temporaryFolder(), "backup.zip");
  const failures: [string, () => void][] = [
    [
      "a browser stays",
      () => running.browserMode.closeAllBrowserRuntimes.mockRejectedValueOnce(new Error("a browser stays")),
    ],
    ["the copy fails", () => (running.jobs.takeSnapshot = () => Promise.reject(new Error("the copy fails")))],
    ["not available for export", () => closeDatabase(running.database)],
  ];
  for (const [message, fail] of failures) {
    fail();
    await expect(running.exportTo(backupPath)).rejects.toThrow(message);
    expect(running.events.filter((event) => event.startsWith("agent")).at(-1)).toBe("agent started");
    expect(() => running.writeGate.assertWritable()).not.toThrow();
  }
  expect(existsSync(backupPath)).toBe(false);
});

test("an agent that is told to restart during the copy waits for it", async () => {
  const { exportTo, jobs, agentRef, events } = startOn(temporaryFolder());
  jobs.takeSnapshot = async (order) => {
    void agentRef.restart();
    const snapshot = await transferJobs.takeSnapshot(order);
    events.push("copying ends");
    return snapshot;
  };
  await exportTo(join(temporaryFolder(), "backup.zip"));
  expect(events.slice(2, 5)).toEqual(["agent stopped", "copying ends", "agent started"]);
});

test("what can't be read is left out and counted, but a full disk or a damaged main database ends the export", async () => {
  const userDataDir = temporaryFolder();
  const running = startOn(userDataDir);
  put(join(userDataDir, COMPANY, "store.sqlite"), "no database");
  put(join(userDataDir, COMPANY, "notes.txt"), "kept");
  writeFileSync(Buffer.concat([Buffer.from(join(userDataDir, COMPANY, "caf")), Buffer.from([0xe9])]), "not Unicode");
  const folder = temporaryFolder();
  const partial = await running.exportTo(join(folder, "partial.zip"));
  expect(partial).toMatchObject({ skippedFileCount: 2, skippedCompanyCount: 1 });

  const noSpace = Object.assign(new Error("ENOSPC: no space left on device, copyfile"), { code: "ENOSPC" });
  vi.mocked(copyFileSync).mockImplementationOnce(() => {
    throw noSpace;
  });
  await expect(running.exportTo(join(folder, "full.zip"))).rejects.toThrow("ENOSPC");
  vi.spyOn(running.database, "backup").mockRejectedValueOnce(Object.assign(new Error("full"), { code: "SQLITE_FULL" }));
  await expect(running.exportTo(join(folder, "full.zip"))).rejects.toThrow("ENOSPC: no space left");

  vi.spyOn(running.database, "backup").mockImplementationOnce(async (path) => {
    writeFileSync(path, "damaged");
    return { totalPages: 0, remainingPages: 0 };
  });
  await expect(running.exportTo(join(folder, "damaged.zip"))).rejects.toThrow(/sqlite integrity/i);
  expect(readdirSync(folder)).toEqual(["partial.zip"]);
});

function databaseFile(statements: string): BackupEntryInput["source"] {
  const database = createDatabase(":memory:");
  database.exec(statements || "CREATE TABLE note (text)");
  const contents = database.serialize();
  closeDatabase(database);
  return { contents };
}

const json = (value: unknown) => ({ contents: Buffer.from(JSON.stringify(value)) });
const NEWER_MAIN = `CREATE TABLE quorell_main_schema_metadata (id INTEGER PRIMARY KEY, schema_version INTEGER);
  INSERT INTO quorell_main_schema_metadata VALUES (1, 99)`;

test.each<[string, Record<string, BackupEntryInput["source"] | undefined>, string]>([
  ["no preferences", { "renderer/preferences.json": undefined }, "Backup renderer preferences are missing"],
  ["another page's settings", { "renderer/preferences.json": json({}) }, "Backup renderer preferences are invalid"],
  ["a place of its own", { "agent/global/dev/secret.key": json("") }, "Backup contains unsupported entries"],
  ["no main database", { "desktop/quorell.db": undefined }, "Backup main database is missing"],
  ["two main databases", { "desktop/korvane.db": json("") }, "Backup main database is missing"],
  ["a damaged store", { "agent/tenants/a/c/store.sqlite": json("x") }, "SQLite integrity"],
  [
    "a newer main database",
    { "desktop/quorell.db": databaseFile(NEWER_MAIN) },
    "newer than the current supported schema",
  ],
  [
    "a newer store",
    { "agent/accounts/a/companies/c/store.sqlite": databaseFile("PRAGMA user_version = 99") },
    "newer than the current supported schema",
  ],
  [
    "two names for a place",
    { "agent/tenants/a/c/x": json(1), "agent/accounts/a/companies/c/x": json(2) },
    "Backup contains duplicate entry paths",
  ],
  [
    "a session that leads out",
    {
      "agent/tenants/a/c/store.sqlite": databaseFile(
        "CREATE TABLE session (id, workspace_root, workspace_scope); INSERT INTO session VALUES ('..', '/x', 'session')",
      ),
    },
    "Imported Agent session has an unsafe id",
  ],
  [
    "computed answers",
    {
      "agent/tenants/a/c/store.sqlite": databaseFile(
        `${STORE_STEPS.join("").replace("part TEXT)", "raw TEXT, part TEXT AS (raw))")}PRAGMA user_version = 3`,
      ),
    },
    "Backup holds a foreign Agent store",
  ],
])("a backup with %s leaves no trace", async (_fault, changes, refusal) => {
  const [userDataDir, folder] = [temporaryFolder(), temporaryFolder()];
  const files = { "desktop/quorell.db": databaseFile(""), "renderer/preferences.json": json(PREFERENCES), ...changes };
  const entries = Object.entries(files).flatMap(([path, source]) => (source ? { path, source } : []));
  const backupPath = join(folder, "backup.zip");
  const { sha256 } = await createBackupArchive({ backupPath, entries, createdAt: "", appVersion: "" });
  const { service } = startOn(userDataDir);
  await expect(importInto(service, backupPath, sha256)).rejects.toThrow(refusal);
  const left = readdirSync(join(userDataDir, ".data-transfer"), { recursive: true, encoding: "utf8" });
  expect(left.filter((path) => path !== basename(path))).toEqual([]);
  expect(await readDataTransferJournal(userDataDir)).toBeNull();
});

test("an import that is given up ends at once, and nothing of it is left for the next start", async () => {
  const userDataDir = temporaryFolder();
  const { service, jobs } = startOn(userDataDir);
  let endThread = () => {};
  jobs.prepareImport = ({ incomingDir, stagingDir }) => {
    put(join(incomingDir, "korvane.db"), "new");
    put(join(stagingDir, "0"), "new");
    return new Promise((_, reject) => {
      endThread = () => reject(new Error("stopped"));
    });
  };
  const quit = new AbortController();
  const importing = service.importData({ backupPath: "", expectedBackupSha256: "" }, quit.signal);
  const folders = ["incoming", "extracted"].map((name) => join(userDataDir, ".data-transfer", name));
  await expect.poll(() => folders.every(existsSync)).toBe(true);
  quit.abort(new Error("quit"));
  await expect(importing).rejects.toThrow("quit");
  expect(await readDataTransferJournal(userDataDir)).toBeNull();
  endThread();
  await expect.poll(() => folders.flatMap((folder) => readdirSync(folder))).toEqual([]);
});

test("names that Linux tells apart and Windows doesn't are all there after an import on Windows", async () => {
  const [userDataDir, folder] = [temporaryFolder(), temporaryFolder()];
  const files = { "desktop/korvane.db": databaseFile(""), "renderer/preferences.json": json(PREFERENCES) };
  const names = ["a:b", "A", "a", "..\\up", "CON"];
  const entries = [
    ...Object.entries(files).map(([path, source]) => ({ path, source })),
    ...names.map((name) => ({ path: `downloads/${name}`, source: { contents: Buffer.from(name) } })),
  ];
  const backupPath = join(folder, "backup.zip");
  const { sha256: expectedBackupSha256 } = await createBackupArchive({
    backupPath,
    entries,
    createdAt: "",
    appVersion: "",
  });
  const { incomingDir } = stagedImportJournal(userDataDir, "id");
  const stagingDir = join(folder, "extracted");
  const place = { stagingDir, incomingDir, userDataDir, platform: "win32" as const };
  await transferJobs.prepareImport({ backupPath, expectedBackupSha256, ...place });

  const downloads = join(incomingDir, "browser-mode/downloads");
  const map = JSON.parse(readFileSync(join(downloads, ".quorell-name-map.json"), "utf8"));
  const renamed = Object.fromEntries(
    map.entries.map(({ original, restored }: Record<string, string>) => [original, restored]),
  );
  const contents = names.map((name) => readFileSync(join(downloads, renamed[name] ?? name), "utf8"));
  expect(contents).toEqual(names);
  const comparable = readdirSync(downloads).map((name) => name.toLowerCase());
  expect(new Set(comparable).size).toBe(names.length + 1);
  expect(comparable.filter((name) => /[:\\]|^con$/.test(name))).toEqual([]);
});

test("the next start removes what a crash has left, but no import that waits for it", async () => {
  const userDataDir = temporaryFolder();
  const staging = join(userDataDir, ".data-transfer");
  const leaveRemains = () => {
    for (const name of ["preflight", "extracted", "export", "incoming"]) put(join(staging, name, "id/file"), "x");
  };
  leaveRemains();
  const stick = temporaryFolder();
  const unfinished = { backupPath: join(stick, "mine.zip"), temporaryPath: join(stick, ".mine.zip.id.partial") };
  put(join(staging, "export/id/unfinished-backup.json"), JSON.stringify(unfinished));
  put(unfinished.temporaryPath, "whole");
  put(unfinished.backupPath, "who");
  put(join(stick, "other.zip"), "x");
  await startOn(userDataDir).service.scanExport({ includeDownloads: false });
  expect(readdirSync(staging)).toEqual([]);
  expect(readdirSync(stick)).toEqual(["other.zip"]);

  leaveRemains();
  await writeDataTransferJournal(userDataDir, stagedImportJournal(userDataDir, "id"));
  await startOn(userDataDir).service.scanExport({ includeDownloads: false });
  expect(readdirSync(staging)).toEqual(["incoming", "journal.json"]);
});

test("an import without room names what earlier ones have replaced, but never the profile that it may have to go back to", async () => {
  const userDataDir = temporaryFolder();
  const { service, jobs } = startOn(userDataDir);
  const [kept, onTrial] = ["import-1", "import-2"].map((id) => stagedImportJournal(userDataDir, id));
  jobs.previewBackup = async () => {
    throw Object.assign(new Error("Insufficient disk space"), { code: "ENOSPC" });
  };
  const failure = () => service.preflightImport("/a.zip").catch((error) => foldersInTheWay(error.message));
  expect(await failure()).toEqual([]);
  for (const journal of [kept, onTrial]) mkdirSync(journal?.rollbackDir ?? "", { recursive: true });
  if (onTrial) await writeDataTransferJournal(userDataDir, { ...onTrial, phase: "restart-pending" });
  expect(await failure()).toEqual([kept?.rollbackDir]);
});
