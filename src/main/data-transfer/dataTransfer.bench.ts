import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { closeDatabase, createDatabase } from "@korvane/db";
import { fastestMs } from "#shared/fastestMs.fixture.ts";
import { openMainDatabase } from "../storage/mainDatabase.ts";
import { createDataTransferService } from "./createDataTransferService.ts";
import { inTransferWorker } from "./inTransferWorker.ts";

const COMPANY = "korvane/accounts/a1/companies/c1";
const BUILT_WORKER = join(import.meta.dirname, "../../../dist/main/data-transfer-worker.js");

/** How long the agent stands still for an export, and what the settings page waits for. */
export default async function measure() {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  const userDataDir = join(home, "profile");
  writeAgentHome(join(userDataDir, COMPANY));
  const database = openMainDatabase(join(userDataDir, "korvane.db"));
  const pauses: number[] = [];
  const service = createDataTransferService({
    userDataDir,
    platform: process.platform,
    appVersion: "bench",
    getMainDatabase: () => database,
    async withQuiescedRuntime(work) {
      const startedAt = performance.now();
      const result = await work();
      pauses.push(performance.now() - startedAt);
      return result;
    },
    jobs: inTransferWorker(BUILT_WORKER),
    now: Date.now,
  });
  let copies = 0;
  const copyWithTool = () => execFileSync("cp", ["-r", join(userDataDir, "korvane"), join(home, `copy-${copies++}`)]);
  const exportAll = (name: string) =>
    service.exportData({
      backupPath: join(home, name),
      includeDownloads: true,
      rendererPreferences: { language: {}, workbenchLayout: {} },
    });

  try {
    const stalls = monitorEventLoopDelay({ resolution: 1 });
    stalls.enable();
    const exported = await fastestMs(() => exportAll(`${pauses.length}.zip`), 3);
    const preview = await fastestMs(() => service.preflightImport(join(home, "0.zip")), 1);
    stalls.disable();
    const yardstick = { what: "cp -r", value: await fastestMs(async () => copyWithTool(), 3) };
    writeBrowserProfiles(userDataDir);
    const estimate = await fastestMs(() => service.scanExport({ includeDownloads: true }));
    const what = "300 MB in 5,000 files";
    return [
      { what: `${what}: the agent stands still`, value: Math.min(...pauses), unit: "ms", yardstick, goal: 2 },
      { what: `${what}: exported`, value: exported, unit: "ms" },
      { what: `${what}: previewed`, value: preview, unit: "ms" },
      { what: `${what}: longest stall of the main loop`, value: stalls.max / 1e6, unit: "ms", goal: 50 },
      { what: "an estimate with 50 browser profiles", value: estimate, unit: "ms", goal: 100 },
    ];
  } finally {
    closeDatabase(database);
    rmSync(home, { recursive: true });
  }
}

function put(path: string, content: Uint8Array | string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

function writeAgentHome(company: string): void {
  for (let index = 0; index < 5000; index++)
    put(join(company, `sessions/s${index % 100}/${index}`), randomBytes(20_000));
  const store = createDatabase(join(company, "store.sqlite"));
  store.exec("CREATE TABLE message_part (part BLOB)");
  const insert = store.prepare("INSERT INTO message_part VALUES (?)");
  store.transaction(() => {
    for (let index = 0; index < 10_000; index++) insert.run(randomBytes(20_000));
  })();
  closeDatabase(store);
}

/** Each with a cache of a thousand files, none of which a backup takes. */
function writeBrowserProfiles(userDataDir: string): void {
  for (let store = 0; store < 50; store++) {
    const folder = join(userDataDir, "browser-mode/profiles/c1", `s${store}`);
    for (const name of ["Local State", "Default/Preferences", "Default/History"]) put(join(folder, name), "x");
    for (let file = 0; file < 1000; file++) put(join(folder, `Default/Cache/${file}`), "x");
  }
}
