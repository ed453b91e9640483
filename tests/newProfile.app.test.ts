/*
 * Checks which profile the application comes up with after an import is killed, can't be loaded or
 * is damaged, and after an earlier profile is found at the first start. For the imports,
 * `quitForImport` makes a profile with one chat and quits, and its `stage` puts a copy beside it
 * with a journal for the next start. Marks saying "old" or "new" in two files and a database row
 * then show whose data lies in each place. The earlier profile is instead compared with a picture
 * of its folder taken before the start.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { chatRequest } from "@korvane/agent-core/testing";
import { closeDatabase, createDatabase } from "@korvane/db";
import { expect, test } from "vitest";
import {
  readDataTransferJournal,
  stagedImportJournal,
  transferDirOf,
  writeDataTransferJournal,
} from "../src/main/data-transfer/transferJournal.ts";
import { pictureOf, writeEarlierProfile } from "../src/main/migration/earlierProfile.fixture.ts";
import { connect, run, snapshot } from "./chatInWindow.ts";
import { ANN, expectEverybodyOn } from "./expectEverybodyOn.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { untilShown } from "./onScreen.ts";
import { sessionRow } from "./panelInWindow.ts";
import { dialogsShown, untilReady } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const launch = shareKorvane({ signIn: true });

const STORE = "korvane/accounts/a1/companies/c1/store.sqlite";
const CANCEL_IMPORT = 1;

/** Ann's profile with a chat, and a copy of it staged for the next start. Each place says whose it is. */
async function quitForImport(): Promise<{ app: Korvane; sessionId: string; stage(): Promise<string> }> {
  const app = await connect(await launch());
  const { sessionId } = await run(app, chatRequest("hello"));
  // The application must have ended before its databases are copied and marked from here.
  await app.quit();
  const { userDataDir } = app.paths;
  async function stage(): Promise<string> {
    // Clears what an earlier staging left, as each test stages twice on the same profile.
    rmSync(transferDirOf(userDataDir), { recursive: true, force: true });
    const journal = stagedImportJournal(userDataDir, "import-1");
    for (const root of ["korvane.db", "korvane"]) {
      cpSync(join(userDataDir, root), join(journal.incomingDir, root), { recursive: true });
    }
    // Marking follows copying, because the new marks have to replace whatever the copy brought
    // along from an earlier round.
    mark(userDataDir, "old");
    mark(journal.incomingDir, "new");
    // The journal comes last, when the copy that it tells of is complete.
    await writeDataTransferJournal(userDataDir, journal);
    return journal.incomingDir;
  }
  return { app, sessionId, stage };
}

/**
 * One lies within the copied `korvane` folder. The other lies outside both copied roots, and
 * exists in the staged copy because `mark` creates it there.
 */
const MARKED_FILES = ["korvane/mark.txt", "browser-mode/downloads/mark.txt"];

function mark(folder: string, owner: string): void {
  for (const path of MARKED_FILES) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), owner);
  }
  inDatabase(folder, `INSERT OR REPLACE INTO desktop_preference VALUES ('mark', '${owner}', 0)`);
}

/**
 * A statement that returns rows gives the first column of its first row, others are just run.
 * Closing in `finally` lets go of the file before the application opens it.
 */
function inDatabase(folder: string, sql: string, path = "korvane.db"): unknown {
  const database = createDatabase(join(folder, path));
  try {
    const statement = database.prepare(sql);
    return statement.reader ? statement.pluck().get() : statement.run();
  } finally {
    closeDatabase(database);
  }
}

/**
 * Gives three owners, the two files first and the database last. A mark file that got lost throws
 * here, so it can't pass for a whole profile.
 */
function marksIn(folder: string): unknown[] {
  const files = MARKED_FILES.map((path) => readFileSync(join(folder, path), "utf8"));
  return [...files, inDatabase(folder, "SELECT value FROM desktop_preference WHERE preference_key = 'mark'")];
}

const root = join(import.meta.dirname, "..");
/**
 * Node takes its own options only before the script, so the two imports are put right behind the
 * executable and the other arguments follow unchanged.
 */
const killedAtStep = (step: number) => ({
  env: { KILL_AT_FILE_STEP: String(step) },
  wrap: ([node = "", ...rest]: string[]) => [
    node,
    `--import=${join(root, "scripts/typescript.mjs")}`,
    `--import=${join(root, "src/main/data-transfer/killAtFileStep.fixture.ts")}`,
    ...rest,
  ],
});

test("an application that is killed while it imports comes up with one whole profile", async () => {
  const { app, stage } = await quitForImport();
  async function killAt(step: number): Promise<Korvane> {
    await stage();
    const killed = await app.launchAgain(killedAtStep(step));
    // A null exit code means that a signal ended the process, so the kill did take place and the
    // import didn't simply run through.
    expect(await killed.exited).toBe(null);
    const next = await app.launchAgain();
    await untilReady(next);
    // Either profile will do, but not a mixture: "new", "new", "new" leaves one value in the set,
    // while "new", "old", "old" leaves two and fails.
    expect(new Set(marksIn(app.paths.userDataDir)).size).toBe(1);
    return next;
  }
  const inTheMiddleOfTheMoves = await killAt(8);
  // The next round copies this profile again, so the application has to let go of it first.
  await inTheMiddleOfTheMoves.quit();
  await killAt(15);
});

test("an import that the agent can't load gives way to the old profile, and a damaged one is told of", async () => {
  const { app, sessionId, stage } = await quitForImport();
  // Changes the staged store alone; the one in the old profile keeps its version.
  inDatabase(await stage(), "PRAGMA user_version = 99", STORE);

  const imported = await app.launchAgain();
  await untilReady(imported);
  expect(marksIn(app.paths.userDataDir)).toEqual(["new", "new", "new"]);
  // Read before the sign-in, which may set off the restart. A different id later shows that a new
  // main process took over.
  const firstPid = await imported.mainPid();
  // Nobody is signed in on the new profile, and nobody will be: the agent can't load it.
  await imported.signIn().catch(() => {});
  await expect.poll(() => imported.mainPid(), { timeout: 60_000 }).not.toBe(firstPid);
  await expectEverybodyOn(imported, ANN);
  expect(marksIn(app.paths.userDataDir)).toEqual(["old", "old", "old"]);
  // The one turn from before the import is still there, so the old chats came back along with the
  // marks.
  expect((await snapshot(await connect(imported), sessionId)).turns).toHaveLength(1);
  expect(await readDataTransferJournal(app.paths.userDataDir)).toBe(null);
  expect(await dialogsShown(imported)).toMatchObject([{ title: "Import not completed" }]);
  await imported.quit();

  // Cut short after staging, since `mark` still has to open this database to write its row.
  truncateSync(join(await stage(), "korvane.db"), 5000);
  const damaged = await app.launchAgain();
  await damaged.test.answer("message", CANCEL_IMPORT);
  await expectEverybodyOn(damaged, ANN);
  expect(await dialogsShown(damaged)).toMatchObject([{ title: "Import not completed" }]);
  await expect.poll(() => existsSync(join(transferDirOf(app.paths.userDataDir), "journal.json"))).toBe(false);
  expect(marksIn(app.paths.userDataDir)).toEqual(["old", "old", "old"]);
});

test("an earlier profile moves in at the first start, its chats go on, and its folder stays as it is", async () => {
  let before: string[] = [];
  let sessionId = "";
  let folder = "";
  const app = await launchKorvane({
    async prepare({ home }) {
      folder = join(home, ".config/Quorell");
      [sessionId = ""] = await writeEarlierProfile({ folder, context: ANN, chats: ["hello"] });
      // Taken before the application starts, so that the last line of the test can tell whether
      // the move changed the folder.
      before = pictureOf(folder);
    },
  });
  await app.test.answer("message", 0);
  await app.signIn();
  await connect(app);
  await app.page.resize(1525, 800);
  await app.page.click(sessionRow("hello"));
  await untilShown(app.page, "hello");
  await run(app, chatRequest("hello", { sessionId }));
  // One turn moved in with the earlier profile, and `run` has added the second to the same
  // session.
  expect((await snapshot(app, sessionId)).turns).toHaveLength(2);
  expect(await dialogsShown(app)).toMatchObject([{ title: "Migrate local data" }]);
  expect(pictureOf(folder)).toEqual(before);
});
