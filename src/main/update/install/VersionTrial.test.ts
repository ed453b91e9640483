/*
 * Runs small real programs as version 2.0.0 on trial, with 1.0.0 as the version to fall back on,
 * and then compares which programs ran and where `current` points. Each program adds a word to the
 * shared file `runs`, which therefore shows the order of the starts, and reports its progress on
 * file descriptor 3. The last test works on the folder's links alone.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { temporaryFolder } from "../../app/temporaryFolder.fixture.ts";
import { eventually, writeProgram } from "../updater.fixture.ts";
import { ReleaseFolder } from "./ReleaseFolder.ts";
import { VersionTrial } from "./VersionTrial.ts";

/** Enough for a small program on a busy machine. */
const START_LIMIT_MS = 10_000;
const SIGNALS = ["SIGTERM", "SIGINT", "SIGHUP"] as const;
afterAll(() => {
  for (const signal of SIGNALS) process.removeAllListeners(signal);
});

/** Version 2.0.0 on trial, whose program is the given script, and 1.0.0, which watches it. */
function install(script: string) {
  const root = temporaryFolder();
  const addVersion = (version: string, body: string) => {
    mkdirSync(join(root, version));
    // Written synchronously, so a word gets out even when the program ends right after it.
    const tell = "const tell = (word) => require('node:fs').writeSync(3, JSON.stringify(word) + '\\n');";
    const note = `const note = (text) => require("node:fs").appendFileSync("${root}/runs", text + " ");`;
    writeProgram(join(root, version, "node"), `${tell} ${note} ${body}`);
  };
  // Its entry shows that the old version received the launch's own argument, "link", and the name
  // of the version that failed.
  addVersion("1.0.0", "note('old ' + process.argv[3] + ' instead of ' + process.env.KORVANE_FAILED_VERSION)");
  addVersion("2.0.0", `note("new"); ${script}`);
  // A `previous` link is what makes `isOnTrial` true.
  symlinkSync("1.0.0", join(root, "previous"));
  symlinkSync("2.0.0", join(root, "current"));
  const folder = new ReleaseFolder(root, "1.0.0");
  return {
    root,
    folder,
    // Each launch gets a new trial, so what one launch knows of another has to come from the
    // folder.
    launch: () => new VersionTrial(folder, START_LIMIT_MS).run(["link"]),
    outcome: () => [readFileSync(join(root, "runs"), "utf8").trim(), folder.current.version],
  };
}

const FAILED = ["new old link instead of 2.0.0", "1.0.0"];
const STAYS = ["new", "2.0.0"];

// The silent interval has to be ended by the limit of 10,000 ms. The sign-in case takes 11,000 ms
// and still stays, so the limit doesn't count while a program is "waiting"; after "starting" it
// does again.
test.concurrent.each([
  ["fails", "process.exit(1)", FAILED],
  ["ends silently", "", FAILED],
  ["is killed", "process.kill(process.pid, 'SIGKILL')", FAILED],
  ["neither ends nor opens a window", "setInterval(() => {}, 1e6)", FAILED],
  ["gets as far as the agent, and no further", "tell('waiting'); tell('starting'); setInterval(() => {}, 1e6)", FAILED],
  ["is quit", "tell('left')", STAYS],
  ["ends with the session", "process.kill(process.pid, 'SIGTERM')", STAYS],
  ["waits for somebody to sign in", "tell('waiting'); setTimeout(() => tell('left'), 11_000)", STAYS],
  ["has proved itself and crashes later", "tell('served'); setTimeout(() => process.exit(1), 100)", STAYS],
])("a new version that %s", async (_, script, outcome) => {
  const { launch, outcome: seen } = install(script);
  await launch();
  expect(seen()).toEqual(outcome);
});

test("a new version that was quit twice before there was anything to use gives way at the next start", async () => {
  const { folder, launch, outcome } = install("tell('left')");
  // The first quit sets the link `useless`, the second sets `failed`. The third launch adds no
  // "new", because it goes straight to the old version.
  for (const seen of [STAYS, ["new new", "2.0.0"], ["new new old link instead of 2.0.0", "1.0.0"]]) {
    await launch();
    expect(outcome()).toEqual(seen);
  }
  // Installed again, it is tried again.
  folder.activate("2.0.0");
  // `activate` has removed both marks; had `useless` remained, this one quit would count as the
  // second.
  await launch();
  expect(outcome()).toEqual(["new new old link instead of 2.0.0 new", "2.0.0"]);
});

test("a second launch that is killed changes nothing for the version that the first one watches", async () => {
  // The first instance leaves the file `running` and waits for `quit`; a later one finds that file
  // and kills itself.
  const { root, launch, outcome } = install(`
    const { existsSync, writeFileSync } = require("node:fs");
    if (existsSync(__dirname + "/running")) process.kill(process.pid, "SIGKILL");
    tell("waiting");
    writeFileSync(__dirname + "/running", "");
    const timer = setInterval(() => existsSync(__dirname + "/quit") && (tell("left"), clearInterval(timer)), 50);`);
  const first = launch();
  // A second launch before this point could take itself for the first.
  await eventually(() => existsSync(join(root, "2.0.0/running"))).toBe(true);
  await launch();
  expect(outcome()).toEqual(["new new", "2.0.0"]);
  writeFileSync(join(root, "2.0.0/quit"), "");
  await first;
  expect(outcome()).toEqual(["new new", "2.0.0"]);
});

test("a new version whose program is missing", async () => {
  const { root, launch, outcome } = install("");
  // The link `current` remains and still names 2.0.0, though its folder is gone.
  rmSync(join(root, "2.0.0"), { recursive: true });
  await launch();
  expect(outcome()).toEqual(["old link instead of 2.0.0", "1.0.0"]);
});

test("a proved version deletes the others, but never the one that starts next, nor the last way back", async () => {
  const { root, folder } = install("");
  // Version 1.0.0 runs still, and another launch has made 2.0.0 the current one.
  await folder.confirm();
  // This folder calls 1.0.0 the running version while `current` names 2.0.0, so `confirm` returns
  // before it deletes anything.
  expect(readdirSync(root)).toEqual(["1.0.0", "2.0.0", "current", "previous"]);
  // Before 2.0.0 has proved itself, a third one comes.
  new ReleaseFolder(root, "2.0.0").activate("3.0.0");
  // `activate` left `previous` on 1.0.0, so the way back skips the unproved 2.0.0.
  folder.goBack();
  expect([folder.current.version, folder.failedVersion]).toEqual(["1.0.0", "3.0.0"]);
});
