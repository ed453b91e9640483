/*
 * Kills a real start-up process at one file step after another while it commits or recovers a
 * staged import, and checks that a whole profile is left each time. The start script is bundled
 * once; each attempt then gets its own copy of the old profile, a staged new one and a journal.
 * After the kill comes a second start with another kill step, then an undisturbed one in the
 * test's own process, and only then is the owner read.
 */
import { spawn } from "node:child_process";
import { cpSync, mkdtempSync, renameSync, rmSync, symlinkSync, truncateSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { bundleForNode } from "@korvane/shell/build";
import { beforeAll, expect, test } from "vitest";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { deleteInThisThread } from "./deleteInThisThread.fixture.ts";
import { ownerOf, startOn, writeProfile } from "./stagedProfile.fixture.ts";
import { stagedImportJournal, writeDataTransferJournal } from "./transferJournal.ts";

let script = "";

beforeAll(async () => {
  const outDir = mkdtempSync(join(tmpdir(), "korvane-start-"));
  await bundleForNode({ input: { start: join(import.meta.dirname, "killedImport.fixture.ts") }, outDir });
  // The bundle lies in the temporary folder, so packages it still imports by name are looked up
  // from there.
  symlinkSync(join(import.meta.dirname, "../../../node_modules"), join(outDir, "node_modules"));
  script = join(outDir, "start.js");
  // Vitest calls a function returned from beforeAll once the tests are over.
  return () => rmSync(outDir, { recursive: true });
});

beforeAll(() => deleteInThisThread());

// The first steps are the same in each, so the first case sees to them. The second is the way back between two disks.
test.each([
  { database: "a sound", agent: "fails", from: 1, ends: "old" },
  { database: "a sound", agent: "fails", from: 37, to: 48, ends: "old", otherDisk: "browser-mode" },
  { database: "a sound", agent: "loads", from: 22, ends: "new" },
  { database: "an empty", agent: "loads", from: 22, ends: "old" },
  { database: "a sound", agent: "loads", from: 18, to: 27, ends: "old", missingDisk: "browser-mode" },
])(
  "killed at any step, and again while it recovers, an import of $database database that the agent $agent leaves one whole profile (other disk: $otherDisk, missing: $missingDisk)",
  async ({ database, agent, from, to = Number.POSITIVE_INFINITY, ends, otherDisk, missingDisk }) => {
    const folder = temporaryFolder();
    writeProfile(join(folder, "old"), "old");
    writeProfile(join(folder, "new"), "new");
    if (database === "an empty") truncateSync(join(folder, "new/korvane.db"));

    /** Whether the start was killed at the step. */
    function start(userDataDir: string, killAt: number): Promise<boolean> {
      const env = { ...process.env, KILL_AT_FILE_STEP: String(killAt) };
      if (otherDisk) Object.assign(env, { OTHER_DISK: join(userDataDir, otherDisk) });
      const child = spawn(process.execPath, [script, userDataDir, agent], { env, stdio: "inherit" });
      return new Promise((resolve, reject) => {
        // A killed child exits with code null and a signal, which resolves to true. Exit code 0
        // resolves to false, and any other code fails the test.
        child.on("exit", (code, signal) => (code ? reject(new Error(`Exit code ${code}`)) : resolve(signal !== null)));
      });
    }

    async function killAtStep(killAt: number) {
      const userDataDir = join(folder, String(killAt));
      const journal = stagedImportJournal(userDataDir, "import-1");
      cpSync(join(folder, "old"), userDataDir, { recursive: true });
      cpSync(join(folder, "new"), journal.incomingDir, { recursive: true });
      await writeDataTransferJournal(userDataDir, journal);
      // Nothing exists at this path yet, so the link made to it below dangles during the first
      // start. The number in it keeps attempts that run side by side apart.
      const disk = join(folder, `disk ${killAt}`);
      if (missingDisk) {
        // Then the first root that comes there is one that the old profile has, too.
        rmSync(join(journal.incomingDir, missingDisk, "profiles"), { recursive: true });
        renameSync(join(userDataDir, missingDisk), `${disk} away`);
        symlinkSync(disk, join(userDataDir, missingDisk));
      }

      // The second kill step is derived from the first: 22 gives 154 % 16 = 10, so step 11. That
      // start may also run through unharmed; its result isn't needed.
      const wasKilled = await start(userDataDir, killAt);
      if (missingDisk) renameSync(`${disk} away`, disk);
      // Each time somewhere else.
      if (wasKilled) await start(userDataDir, 1 + ((killAt * 7) % 16));
      // Nothing kills this start, so whatever the earlier ones left half done is settled before
      // the owner is read.
      await startOn(userDataDir);
      const owner = ownerOf(userDataDir);
      if (agent === "loads" && owner === "new") expect(ownerOf(journal.rollbackDir)).toBe("old");
      return { wasKilled, owner };
    }

    const owners = new Set<string>();
    // Shared by the four chains below. Each takes its number with next++ before its first await,
    // so no step is tried twice.
    let next = from;
    async function killOneByOne(): Promise<string> {
      const { wasKilled, owner } = await killAtStep(next++);
      owners.add(owner);
      // A start that wasn't killed had fewer steps than that number, so its chain ends. With a
      // limit, the chain may also end after a killed start.
      return wasKilled && next <= to ? killOneByOne() : owner;
    }
    const unharmed = await Promise.all([1, 2, 3, 4].map(killOneByOne));
    expect(unharmed).toEqual([ends, ends, ends, ends]);
    // Kills at different steps may end in either profile, but a mixture has no place here.
    expect([...owners].filter((owner) => owner !== "old" && owner !== "new")).toEqual([]);
    // If no start were killed, each chain would stop after one attempt and next would be from + 4.
    // More than from + 8 proves that at least five were.
    expect(next).toBeGreaterThan(from + 8);
  },
);
