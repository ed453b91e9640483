/*
 * Times the export, preview and estimate of backups on a generated profile in a temporary folder.
 * The real service runs with the built worker, while the stop of the agent is played by a fixed
 * wait. The pause is taken inside that played stop, and the rest is timed from outside. A plain
 * recursive copy of the same files, made in the same rounds, serves as the yardstick for the
 * pause.
 */
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { closeDatabase, createDatabase } from "@korvane/db";
import { fastestMs } from "#shared/fastestMs.fixture.ts";
import { openMainDatabase } from "../storage/mainDatabase.ts";
import { createDataTransferService } from "./createDataTransferService.ts";
import { inTransferWorker } from "./inTransferWorker.ts";

const COMPANY = "korvane/accounts/a1/companies/c1";
/**
 * The worker is loaded from the build output, so a build has to come first, and an old build gives
 * old numbers.
 */
const BUILT_WORKER = join(import.meta.dirname, "../../../dist/main/data-transfer-worker.js");

const ROUNDS = 3;

/** How long the agent stands still for an export, and what the settings page waits for. */
export default async function measure() {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  const userDataDir = join(home, "profile");
  const agentHome = join(userDataDir, "korvane");
  writeAgentHome(join(userDataDir, COMPANY));
  const database = openMainDatabase(join(userDataDir, "korvane.db"));
  const jobs = inTransferWorker(BUILT_WORKER);
  // Set from within withQuiescedRuntime, as exportData doesn't return how long its work held the
  // agent. Infinity lets the first round win Math.min.
  let pause = Number.POSITIVE_INFINITY;
  const service = createDataTransferService({
    userDataDir,
    platform: process.platform,
    appVersion: "bench",
    getMainDatabase: () => database,
    async withQuiescedRuntime(work) {
      // While the agent ends, the thread gets ready.
      await setTimeout(500);
      // Both the wait and this flush come before startedAt, so neither counts towards the pause.
      flushDisk();
      const startedAt = performance.now();
      const result = await work();
      pause = Math.min(pause, performance.now() - startedAt);
      return result;
    },
    jobs,
    backups: { allMade: async () => {} },
    now: Date.now,
  });
  const copyPath = join(home, "copy");
  const backupPath = join(home, "backup.zip");
  const preferences = { language: {}, workbenchLayout: {} };
  const order = { backupPath, includeDownloads: true, rendererPreferences: preferences, onCopied() {} };

  try {
    let copied = Number.POSITIVE_INFINITY;
    let exported = Number.POSITIVE_INFINITY;
    for (let round = 0; round < ROUNDS; round++) {
      // With the old copy still there, cp -r would put the new one inside it, as copy/korvane.
      rmSync(copyPath, { recursive: true, force: true });
      // exportData refuses a path that already exists, so the second round would fail without
      // this.
      rmSync(backupPath, { force: true });
      flushDisk();
      copied = Math.min(copied, await fastestMs(async () => execFileSync("cp", ["-r", agentHome, copyPath]), 1));
      exported = Math.min(exported, await fastestMs(() => service.exportData(order), 1));
    }
    // Reads the backup that the last round has left, so it has to follow the loop.
    const previewed = await fastestMs(() => service.preflightImport(backupPath), 1);
    const profiles = join(home, "browsers");
    writeBrowserProfiles(profiles);
    const estimate = () => jobs.estimateExport({ userDataDir: profiles, includeDownloads: true });
    // The first estimate isn't timed, as the reported row is about those after it.
    await estimate();
    let estimated = Number.POSITIVE_INFINITY;
    for (let round = 0; round < ROUNDS; round++) {
      // Nobody changes the choices sooner.
      await setTimeout(500);
      estimated = Math.min(estimated, await fastestMs(estimate, 1));
    }
    const what = "300 MB in 5,000 files";
    const yardstick = { what: "cp -r", value: copied };
    return [
      { what: `${what}: the agent stands still`, value: pause, unit: "ms", yardstick, goal: 2 },
      { what: `${what}: exported`, value: exported, unit: "ms" },
      { what: `${what}: previewed`, value: previewed, unit: "ms" },
      { what: "an estimate with 50 browser profiles, after the first", value: estimated, unit: "ms", goal: 30 },
    ];
  } finally {
    // The database file lies inside home, so it is closed before the folder goes.
    closeDatabase(database);
    rmSync(home, { recursive: true });
  }
}

/** What is still to be written of the last round would slow the next one down. */
function flushDisk(): void {
  execFileSync("sync");
}

function put(path: string, content: Uint8Array | string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

/**
 * 5,000 files of 20,000 bytes make 100 MB, and 10,000 rows of the same size another 200 MB, which
 * gives the 300 MB of the report. Random bytes hardly compress, so packing can't shrink the work.
 */
function writeAgentHome(company: string): void {
  for (let index = 0; index < 5000; index++)
    put(join(company, `sessions/s${index % 100}/${index}`), randomBytes(20_000));
  const store = createDatabase(join(company, "store.sqlite"));
  store.exec("CREATE TABLE message_part (part BLOB)");
  const insert = store.prepare("INSERT INTO message_part VALUES (?)");
  // One transaction for all rows spares a commit for each of the 10,000 inserts.
  store.transaction(() => {
    for (let index = 0; index < 10_000; index++) insert.run(randomBytes(20_000));
  })();
  closeDatabase(store);
}

/** Each with a cache of a thousand files, none of which a backup takes. */
function writeBrowserProfiles(userDataDir: string): void {
  // 50 profiles with 3 files and 1,000 cache files each make 50,150 files.
  for (let store = 0; store < 50; store++) {
    const folder = join(userDataDir, "browser-mode/profiles/c1", `s${store}`);
    for (const name of ["Local State", "Default/Preferences", "Default/History"]) put(join(folder, name), "x");
    for (let file = 0; file < 1000; file++) put(join(folder, `Default/Cache/${file}`), "x");
  }
}
