/*
 * Checks staged imports from commit to rollback, cancellation and clean-up, on real folders and
 * without killing a process. Most tests stage "import-1", run one or more starts, and then read
 * two things: who owns the profile in use, and which phase the journal is in. A missing journal
 * reads as phase undefined, meaning that no import is under way. Failures are provoked by spoiling
 * the staged files or by writing a journal by hand.
 */
import {
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import {
  cancelStagedImport,
  markDataTransferAgentHealthy,
  recoverDataTransfer,
  removeProfilesSetAside,
} from "./replaceProfile.ts";
import { ownerOf, stageImport, startOn, writeProfile } from "./stagedProfile.fixture.ts";
import {
  dataTransferJournalPath,
  nextImportPath,
  readDataTransferJournal,
  stagedImportJournal,
  writeDataTransferJournal,
} from "./transferJournal.ts";

/**
 * Each call gets its own folder. The phase is read from disk anew each time, so it shows what the
 * next start would find.
 */
async function stagedImport() {
  const userDataDir = temporaryFolder();
  await stageImport(userDataDir);
  const start = () => startOn(userDataDir);
  return { userDataDir, start, phase: async () => (await readDataTransferJournal(userDataDir))?.phase };
}

test("a staged import replaces the whole profile at the next start, and the import is over once the agent has loaded it", async () => {
  const { userDataDir, start, phase } = await stagedImport();
  expect(await start()).toEqual({});
  expect([ownerOf(userDataDir), await phase()]).toEqual(["new", "restart-pending"]);
  // Moves the journal into the rollback folder, which is why the phase is undefined afterwards
  // although the old profile still exists.
  await markDataTransferAgentHealthy({ userDataDir });
  expect([ownerOf(userDataDir), await phase()]).toEqual(["new", undefined]);
});

test.each([
  ["missing", (path: string) => rmSync(path)],
  ["empty", (path: string) => truncateSync(path)],
  ["cut off", (path: string) => truncateSync(path, 20_000)],
])("a staged database that is %s leaves the old profile in use, and the import can be cancelled", async (_, spoil) => {
  const { userDataDir, start, phase } = await stagedImport();
  spoil(join(stagedImportJournal(userDataDir, "import-1").incomingDir, "korvane.db"));
  // The commit fails its check and is undone: the roots go back where they came from, and the
  // journal returns to "commit-pending" with the import still staged.
  expect(await start()).toEqual({ pendingDataTransferCommitError: expect.any(Error) });
  expect([ownerOf(userDataDir), await phase()]).toEqual(["old", "commit-pending"]);
  expect(await cancelStagedImport({ userDataDir })).toBe(true);
  expect([ownerOf(userDataDir), await phase()]).toEqual(["old", undefined]);
});

test("a damaged database is moved aside as it is, and an undone import brings it back", async () => {
  const { userDataDir, start, phase } = await stagedImport();
  const files = ["korvane.db", "korvane.db-wal", "korvane.db-shm"];
  // Not a database at all, so any attempt to open it or play in its log would fail or change the
  // bytes compared below.
  for (const name of files) writeFileSync(join(userDataDir, name), `damaged ${name}`);
  const read = () => files.map((name) => readFileSync(join(userDataDir, name), "utf8"));
  const damaged = read();

  const staged = join(stagedImportJournal(userDataDir, "import-1").incomingDir, "korvane.db");
  // With the staged database out of the way, the commit still moves the damaged files aside, then
  // fails and has to bring all three back.
  renameSync(staged, `${staged}.sound`);
  expect(await start()).toEqual({ pendingDataTransferCommitError: expect.any(Error) });
  expect(read()).toEqual(damaged);

  renameSync(`${staged}.sound`, staged);
  expect(await start()).toEqual({});
  expect([ownerOf(userDataDir), await phase()]).toEqual(["new", "restart-pending"]);
  // No verifyNewData is passed, so recovery gives up the new profile even though it is sound. That
  // makes this call a plain way to force a rollback.
  await recoverDataTransfer({ userDataDir });
  expect(read()).toEqual(damaged);
});

test("an import that was undone is told of, whichever launch has undone it", async () => {
  const { userDataDir, start } = await stagedImport();
  const journal = stagedImportJournal(userDataDir, "import-1");
  // As after a crash between the announcement and the rename: the journal lists the database as
  // replaced, yet it is still in its place. Rollback finds no old copy and leaves the current one
  // alone.
  await writeDataTransferJournal(userDataDir, { ...journal, phase: "old-moved", replaced: ["korvane.db"] });
  expect(await start()).toEqual({ pendingDataTransferCommitError: expect.any(Error) });
  expect(ownerOf(userDataDir)).toBe("old");
  // The import has been reported and its journal is gone, so an ordinary start has nothing more to
  // tell.
  expect(await start()).toEqual({});
  const afterAgentFailure = await startOn(userDataDir, { verifyRestoredData: true });
  expect(afterAgentFailure).toEqual({ pendingDataTransferCommitError: expect.any(Error) });
});

test.each([
  ["takes the place of one on trial", false, { owner: "new", phase: "restart-pending", id: "import-2" }],
  [
    "that fails leads back to the data from before both",
    true,
    { owner: "old", phase: "commit-pending", id: "import-2" },
  ],
])("another import %s", async (_, isSpoilt, expected) => {
  const { userDataDir, start } = await stagedImport();
  // Puts import-1 on trial, in phase "restart-pending", with the old profile in its rollback
  // folder.
  await start();
  const next = stagedImportJournal(userDataDir, "import-2");
  writeProfile(next.incomingDir, "new");
  if (isSpoilt) rmSync(join(next.incomingDir, "korvane.db"));
  // Written beside the journal of import-1, not over it, since that one is still needed to find
  // the way back to the old profile.
  await writeDataTransferJournal(userDataDir, next, nextImportPath(userDataDir));
  // Too late to prove anything: the old profile is still needed.
  await markDataTransferAgentHealthy({ userDataDir });
  // Import-1 is rolled back first, so import-2 sets out from the old profile. When it is spoilt,
  // its undoing therefore ends at "old" and not at the data of import-1.
  await start();
  // Spread into an object so that a missing journal fails the comparison with undefined fields,
  // not the destructuring.
  const { phase, id } = { ...(await readDataTransferJournal(userDataDir)) };
  expect({ owner: ownerOf(userDataDir), phase, id }).toEqual(expected);
  expect(existsSync(nextImportPath(userDataDir))).toBe(false);
});

test("the replaced profile is kept for 30 days, whatever the backup holds, and so is what is made after the import", async () => {
  const { userDataDir, start } = await stagedImport();
  const first = stagedImportJournal(userDataDir, "import-1");
  await start();
  await markDataTransferAgentHealthy({ userDataDir });
  expect([ownerOf(userDataDir), ownerOf(first.rollbackDir)]).toEqual(["new", "old"]);

  // What has been made since then survives an import that fails.
  const next = stagedImportJournal(userDataDir, "import-2");
  // Owned by "old" to differ from the profile in use: if any of the failed import stayed behind,
  // the owner would no longer read "new".
  writeProfile(next.incomingDir, "old");
  rmSync(join(next.incomingDir, "korvane.db"));
  // Goes to the ordinary journal path, which is free because the journal of import-1 was set aside
  // with its profile.
  await writeDataTransferJournal(userDataDir, next);
  await start();
  await cancelStagedImport({ userDataDir });
  expect([ownerOf(userDataDir), ownerOf(first.rollbackDir)]).toEqual(["new", "old"]);

  const inDays = (days: number) => Date.now() + days * 24 * 60 * 60 * 1000;
  // Age counts from the folder's modification time, last changed when the journal was moved in. At
  // 29 days it is under the limit of 30, at 31 over it.
  await removeProfilesSetAside({ userDataDir, now: inDays(29) });
  expect(existsSync(first.rollbackDir)).toBe(true);
  await removeProfilesSetAside({ userDataDir, now: inDays(31) });
  expect([ownerOf(userDataDir), existsSync(first.rollbackDir)]).toEqual(["new", false]);
});

test("a profile that an earlier version was about to delete is kept when another import follows", async () => {
  const { userDataDir, start } = await stagedImport();
  await start();
  const first = await readDataTransferJournal(userDataDir);
  if (!first) throw new Error("No import is on trial");
  // Nothing in replaceProfile.ts enters this phase any more, but it is still read. Unlike
  // "restart-pending", it makes the next import set the old profile aside instead of rolling back
  // to it.
  await writeDataTransferJournal(userDataDir, { ...first, phase: "agent-healthy" });
  const next = stagedImportJournal(userDataDir, "import-2");
  writeProfile(next.incomingDir, "new");
  await writeDataTransferJournal(userDataDir, next, nextImportPath(userDataDir));
  await start();
  // Two profiles are now kept: the original one from import-1, and the one that import-1 had
  // brought, replaced by import-2.
  expect([ownerOf(first.rollbackDir), ownerOf(next.rollbackDir), ownerOf(userDataDir)]).toEqual(["old", "new", "new"]);
});

const OTHER_DISK = "/dev/shm";
/**
 * Device numbers tell whether a move from the temporary folder would really cross disks; on the
 * same one, the test would prove nothing.
 */
const isOtherDisk = existsSync(OTHER_DISK) && statSync(OTHER_DISK).dev !== statSync(tmpdir()).dev;

test.runIf(isOtherDisk)(
  "a folder that is a link to another disk is replaced there, and comes back from there",
  async () => {
    const { userDataDir, start, phase } = await stagedImport();
    const elsewhere = mkdtempSync(join(OTHER_DISK, "korvane-"));
    // Lies outside the temporary folder of the test, so it needs its own removal.
    onTestFinished(() => rmSync(elsewhere, { recursive: true }));
    const folder = join(userDataDir, "browser-mode");
    cpSync(folder, elsewhere, { recursive: true });
    rmSync(folder, { recursive: true });
    symlinkSync(elsewhere, folder);

    expect(await start()).toEqual({});
    // Listing the link's target shows that the new content went to the other disk, and that no
    // half-finished copy was left beside it.
    expect([ownerOf(userDataDir), await phase(), readdirSync(elsewhere).sort()]).toEqual([
      "new",
      "restart-pending",
      ["downloads", "profiles"],
    ]);
    await recoverDataTransfer({ userDataDir });
    // The old profile's folder names are back, and "profiles", which only the new one had, is
    // gone.
    expect([ownerOf(userDataDir), readdirSync(elsewhere).sort()]).toEqual(["old", ["direct-profile", "downloads"]]);
  },
);

test("a journal that leads out of its folder stops the start, and nothing is touched", async () => {
  const { userDataDir, start } = await stagedImport();
  const path = dataTransferJournalPath(userDataDir);
  const journal = JSON.parse(readFileSync(path, "utf8"));
  // Still inside the profile, but not the rollback folder that belongs to this import. Accepted,
  // it would let a rollback or a clean-up work on the logs.
  writeFileSync(path, JSON.stringify({ ...journal, rollbackDir: join(userDataDir, "logs") }));
  const cause = { message: "Data transfer journal has unsafe paths" };
  // Here the start itself rejects, whereas a failed commit is only reported in its result and
  // leaves the old profile usable.
  await expect(start()).rejects.toMatchObject({ name: "DataTransferRecoveryFailure", cause });
  expect(ownerOf(userDataDir)).toBe("old");
});
