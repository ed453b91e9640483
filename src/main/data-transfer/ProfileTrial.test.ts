import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { createTestShell } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { WriteGate } from "../app/lifecycle/WriteGate.ts";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { resolveUserDataPaths } from "../app/userDataPaths.ts";
import { openMainDatabase } from "../storage/mainDatabase.ts";
import { ProfileTrial } from "./ProfileTrial.ts";
import { ownerOf, stageImport, startOn, writeProfile } from "./stagedProfile.fixture.ts";
import { type DataTransferPhase, readDataTransferJournal, writeDataTransferJournal } from "./transferJournal.ts";

const RECOVER = "--quorell-data-recovery";
const VERIFY = "--quorell-verify-restored-data";

/** A running application. Without a phase, no import is under way. */
async function running(phase?: DataTransferPhase, { verifyRestoredData = false, onRecoveryProfile = false } = {}) {
  const userDataDir = temporaryFolder();
  const paths = resolveUserDataPaths(userDataDir);
  const log = createRecordingLogger();
  const shell = createTestShell({ userData: userDataDir });
  if (phase) await stageImport(userDataDir);
  else writeProfile(userDataDir, "old");
  if (phase && phase !== "commit-pending") {
    await startOn(userDataDir);
    const journal = await readDataTransferJournal(userDataDir);
    if (journal) await writeDataTransferJournal(userDataDir, { ...journal, phase });
  }
  const database = openMainDatabase(paths.dbPath);
  const order: string[] = [];
  const closing = (name: string) => async () => void order.push(name);
  const trial = new ProfileTrial({
    shell,
    profile: { verifyRestoredData, onRecoveryProfile, primaryUserDataDir: userDataDir },
    userDataDir,
    args: ["main.js", VERIFY],
    agentRef: { shutdown: closing("agent") },
    browserMode: { blockLaunches: () => () => {}, closeAllBrowserRuntimes: closing("browsers") },
    writeGate: new WriteGate(),
    getMainDatabase: () => database,
    whenLanguageTold: async () => "zh-CN",
    log,
  });
  return {
    trial,
    userDataDir,
    order,
    recorded: () => shell.test.recorded(),
    async outcome() {
      database.close();
      const phaseNow = (await readDataTransferJournal(userDataDir))?.phase;
      const recorded = await shell.test.recorded();
      const relaunches = recorded.flatMap(({ kind, data }) => (kind === "relaunch" ? [data.args] : []));
      return { owner: ownerOf(userDataDir), phase: phaseNow, relaunches };
    },
  };
}

test("an imported profile that the agent can't load gives way to the old one, once all that uses it is closed", async () => {
  const app = await running("restart-pending");
  await Promise.all([app.trial.onAgentContextFailed(), app.trial.onAgentContextFailed()]);
  expect(app.order).toEqual(["browsers", "agent"]);
  expect(await app.outcome()).toEqual({ owner: "old", phase: undefined, relaunches: [["main.js", VERIFY]] });
});

test.each<[string, Parameters<typeof running>, object]>([
  [
    "an import that waits for the next start",
    ["commit-pending"],
    { owner: "old", phase: "commit-pending", relaunches: [] },
  ],
  ["an import that has proved itself", ["agent-healthy"], { owner: "new", phase: "agent-healthy", relaunches: [] }],
  ["a profile in everyday use", [], { owner: "old", relaunches: [] }],
  [
    "a restored profile",
    [undefined, { verifyRestoredData: true }],
    { owner: "old", relaunches: [["main.js", RECOVER]] },
  ],
  [
    "the recovery profile",
    [undefined, { verifyRestoredData: true, onRecoveryProfile: true }],
    { owner: "old", relaunches: [] },
  ],
])("when the agent fails on %s, nothing is lost", async (_, given, expected) => {
  const app = await running(...given);
  await app.trial.onAgentContextFailed();
  expect(await app.outcome()).toEqual(expected);
});

test("where the old profile of somebody who was signed in is set aside, and where it has to come back to, is told", async () => {
  const app = await running("restart-pending");
  const journal = await readDataTransferJournal(app.userDataDir);
  mkdirSync(join(String(journal?.rollbackDir), "korvane/accounts"), { recursive: true });
  await app.trial.onAgentContextReady();
  await expect.poll(async () => JSON.stringify(await app.recorded())).toContain(`${journal?.rollbackDir}\\n`);
  expect(JSON.stringify(await app.recorded())).toContain(`将 ${app.userDataDir} 改名`);
});
