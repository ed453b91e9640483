/*
 * Takes packed releases through a whole update: the feed offers a version, the application
 * downloads it, restarts into it, and either confirms it or falls back to the one before. The
 * builds are made once and shared, while each test installs its own copy under its own home. The
 * tests read the installed version from the link `korvane/current` and the course of an update
 * from its diagnostics journal. The steered release is driven through its page; the real one is
 * driven by mouse clicks and judged from the journal and the calls that reach the services.
 */
import { mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { chatRequest } from "@korvane/agent-core/testing";
import { startDisplay } from "@korvane/shell/testing";
import { once } from "es-toolkit";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { buildReleases, VERSION } from "./buildReleases.ts";
import { connect, run } from "./chatInWindow.ts";
import { clickPrimaryButton } from "./clickByColor.ts";
import { composerContent, focusComposer } from "./composerInWindow.ts";
import { type Korvane, type KorvaneOptions, launchKorvane } from "./launchKorvane.ts";
import { clickOn, screenText } from "./onScreen.ts";
import { dialogsShown } from "./processWatching.ts";

/**
 * Limit for a single poll, not for a test: several in a row must still fit into the test's own
 * timeout.
 */
const SLOW = { timeout: 60_000 };
// Each of these tests installs a whole release, and starts it twice or more.
vi.setConfig({ testTimeout: 240_000 });

/**
 * Unset until beforeAll has run, so code at module level may read it only from inside functions.
 */
let releases: ReturnType<typeof buildReleases>;
beforeAll(() => {
  releases = buildReleases();
}, 300_000);
// If building throws, this still runs with nothing to remove, and `?.` keeps a second error from
// joining the first.
afterAll(() => releases?.remove());
/**
 * Packed at the first call, then the same file serves both tests that offer 9.1.0, so neither may
 * alter it. A wrong hash is therefore asked of the feed and not made by damaging the file.
 */
const packUpdate = once(() => releases.pack(releases.steered, "9.1.0"));

/** Nothing that other tests' browsers have kept may stand in for the release's own scripts. */
function installIn(home: string, release: string): string {
  rmSync(join(home, ".cache"), { recursive: true, force: true });
  return releases.install(release, join(home, "korvane"));
}

/** An installed release that a test can steer, with whatever the feed is to offer. */
function launchRelease(prepare: KorvaneOptions["prepare"], options: KorvaneOptions = {}) {
  // The path is known only once the machine has a home, so `prepare` fills it in and `wrap` reads
  // it through the closure. That requires `prepare` to run first; otherwise the command would be
  // an empty string.
  let launcher = "";
  return launchKorvane({
    ...options,
    // Stands after the spread, so a `wrap` or `prepare` inside `options` has no effect. A test's
    // own preparation goes in as the first argument.
    wrap: () => [launcher],
    prepare(machine) {
      launcher = installIn(machine.home, releases.steered);
      return prepare?.(machine);
    },
  });
}

const untilReads = ({ page }: Korvane, text: string) => expect.poll(() => screenText(page), SLOW).toContain(text);
/**
 * The link's target is the bare version, such as "9.1.0", and so compares directly with VERSION.
 */
const installed = ({ home }: Korvane) => readlinkSync(join(home, "korvane/current"));
/**
 * One JSON object per line. Without the trim, the newline at the end would yield an empty last
 * line, which JSON.parse rejects.
 */
const journal = ({ paths }: Korvane) =>
  readFileSync(join(paths.userDataDir, "update-diagnostics.jsonl"), "utf8")
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line));

test("a release finds a newer one before anybody has signed in, and restarts into it with the drafts kept", async () => {
  const file = packUpdate();
  const app = await launchRelease(({ services }) => services.release({ version: "9.1.0", file }));
  await untilReads(app, "New update available");
  await app.signIn();
  await connect(app);
  await focusComposer(app.page);
  // The text is never sent, so after the restart it can only come from a stored draft.
  await app.page.type("Not sent yet");
  await clickOn(app.page, "Download update");
  await untilReads(app, "Update ready");
  // Downloading leaves the link alone; it moves only with the restart.
  expect(installed(app)).toBe(VERSION);

  // Taken before the click, so that a changed pid proves a new process and not the old window
  // still answering.
  const before = await app.mainPid();
  await clickOn(app.page, "Restart now");
  await expect.poll(app.mainPid, SLOW).not.toBe(before);
  await expect.poll(async () => (await composerContent(app.page)).text, SLOW).toBe("Not sent yet");
  expect(installed(app)).toBe("9.1.0");
  expect(journal(app)).toContainEqual(expect.objectContaining({ outcome: "verified", version: "9.1.0" }));
  // The directory of the former version disappears some time after the start, hence the poll.
  // Sorting makes the comparison independent of the order in which the directory is read.
  await expect.poll(() => readdirSync(join(app.home, "korvane")).sort(), SLOW).toEqual(["9.1.0", "current", "korvane"]);
  expect(app.healthJournal().filter(({ type }) => /unexpected/.test(type))).toEqual([]);
});

/**
 * Ignores the code it is given: the whole main script becomes one throw.
 */
const broken = () => 'throw new Error("Broken release");';
/** A page that never gets its script, and agent and main process that raise the format of their data before. */
const WITHOUT_PAGE = {
  "dist/renderer/index.html": (html: string) => html.replaceAll("./assets/index-", "./assets/missing-"),
  "dist/main/agentDatabases-": (code: string) =>
    code.replace("inbox_message (created_at);`", "$&,`CREATE TABLE later (id TEXT);`"),
  "dist/main/stageBackupImport-": (code: string) =>
    code.replace(/(?<=openForRaising\(path,|version>|version===|metadata VALUES \(1, \?\)`\)\.run\()1/g, "2"),
};

test("a version that fails gives way to the one before, with all chats", {
  timeout: 300_000,
}, async () => {
  const app = await launchRelease(undefined, { signIn: true });
  await connect(app);
  await run(app, chatRequest("Kept through all updates"));
  const list = { resource: "session", action: "list", params: {} };
  // `Object()` is typed as returning `any`, which lets the untyped answer be read without a cast.
  const chats = async () => Object(await app.page.call("agentAPI.control", list)).data.items;
  const before = await chats();
  // Without this, two empty lists would later pass as "all chats kept".
  expect(before).toHaveLength(1);

  // The second round starts from what the first left behind, including its `failed` entry, and
  // must end in the same state.
  for (const [version, edits, mandatory] of [
    ["9.2.0", WITHOUT_PAGE, false],
    ["9.3.0", { "dist/main/main.js": broken }, true],
  ] as const) {
    const file = releases.pack(releases.steered, version, edits);
    app.services.release({ version, file, mandatory });
    // The version is compared too, because in the second round an "available" alone could still
    // mean 9.2.0.
    await expect.poll(() => app.page.call("updateAPI.check"), SLOW).toMatchObject({ status: "available", version });
    if (!mandatory) {
      await clickOn(app.page, "Download update");
      await untilReads(app, "Update ready");
    } else await untilReads(app, `What is new in ${version}`);
    await clickOn(app.page, mandatory ? "Update Now" : "Restart now");
    // The broken version has to fail and the old one has to start before this dialog shows, so the
    // limit is twice the usual. The last dialog is taken, as the first round's may still be
    // listed.
    await expect
      .poll(async () => (await dialogsShown(app)).at(-1), { timeout: 120_000 })
      .toMatchObject({ message: `Korvane ${version} could not start.` });
    await connect(app);
    // The chats must read the same although 9.2.0 may already have raised the format of the data.
    expect(await chats()).toEqual(before);
    expect(installed(app)).toBe(VERSION);
    // Offered again, but never forced upon anybody.
    await untilReads(app, "New update available");
    // No directory named after the broken version remains, and a second failure adds no further
    // entry.
    await expect
      .poll(() => readdirSync(join(app.home, "korvane")).sort(), SLOW)
      .toEqual([VERSION, "current", "failed", "korvane"]);
  }
});

test("a wrong hash is never installed; a mandatory update that didn't arrive is asked about at the next start", async () => {
  const file = packUpdate();
  const app = await launchRelease(({ services }) =>
    services.release({ version: "9.1.0", file, mandatory: true, badHash: true }),
  );
  await untilReads(app, "The downloaded update could not be verified.");
  expect(await accessibilityFaults(app.page)).toEqual([]);
  expect(installed(app)).toBe(VERSION);
  expect(readdirSync(join(app.home, "korvane"))).not.toContain("9.1.0");

  // The same file, now with its right hash. It must be on offer before Retry is clicked, or the
  // download would be refused again.
  app.services.release({ version: "9.1.0", file, mandatory: true });
  await clickOn(app.page, "Retry");
  await untilReads(app, "What is new in 9.1.0");
  // What starts isn't the version that was promised.
  const manifest = join(app.home, "korvane/9.1.0/package.json");
  const content = readFileSync(manifest, "utf8");
  // Removing the file first makes the next line create a new one; writing into the old one would
  // also change any other hard link to it.
  rmSync(manifest);
  writeFileSync(manifest, content.replace("9.1.0", VERSION));
  // Set before the click, because the question comes up during the start that follows it.
  await app.test.answer("message", 1);
  const before = await app.mainPid();
  await clickOn(app.page, "Update Now");
  await expect.poll(app.mainPid, SLOW).not.toBe(before);
  // An array in toMatchObject must also match in length, so this rules out a second dialog.
  await expect.poll(() => dialogsShown(app), SLOW).toMatchObject([{ title: "Update not completed" }]);
  // "Retry Update" looks for it at once.
  await untilReads(app, "Update Required");
});

test("the archive itself, clicked by mouse alone: it takes a sign-in link and updates itself", {
  timeout: 240_000,
}, async () => {
  const files = readdirSync(releases.real, { recursive: true, encoding: "utf8" });
  expect(files.filter((path) => /\.map$|local-services|StandIns|\.entry\./.test(path))).toEqual([]);
  const display = await startDisplay();
  // Registered before the launch, so the display is stopped even if the launch fails.
  onTestFinished(display.stop);
  const file = releases.pack(releases.real, "9.3.0");
  let launcher = "";
  const app = await launchKorvane({
    display: display.name,
    // SHELL_CONTROL is set as in every test, and must be ignored.
    wrap: () => ["env", "LANG=zh_CN.UTF-8", launcher],
    prepare({ home, services }) {
      launcher = installIn(home, releases.real);
      makeVisitorTheBrowser(home);
      services.release({ version: "9.3.0", file });
    },
  });

  // The page can't be asked here, so a request for the user's own data at the service serves as
  // proof of the sign-in.
  const hasSignedIn = () => app.services.calls({ path: "*/auth/me" }).length > 0;
  // Gives back a function, because both clickPrimaryButton and expect.poll want a condition they
  // can call themselves.
  const hasDone = (code: string) => () => journal(app).some((entry) => entry.code === code);
  await clickPrimaryButton(display, { left: 500, top: 400, right: 1100, bottom: 800 }, hasSignedIn);
  const banner = { left: 0, top: 700, right: 400, bottom: 1000 };
  await clickPrimaryButton(display, banner, hasDone("UPDATE_DOWNLOAD_STARTED"));
  // Both buttons are looked for in the same area, so the second click has to wait until the
  // download is complete.
  await expect.poll(hasDone("UPDATE_DOWNLOAD_COMPLETED"), SLOW).toBe(true);
  await clickPrimaryButton(display, banner, hasDone("INSTALL_TRIGGERED"));
  await expect.poll(hasDone("UPDATE_VERSION_VERIFIED"), SLOW).toBe(true);
  expect(installed(app)).toBe("9.3.0");
});

/** In the place of the user's browser: follows an address to its end, and opens the link that the last page gives. */
function makeVisitorTheBrowser(home: string): void {
  const program = join(home, "visitor");
  // Started through the path of the running Node, so it needs none on the PATH. `process.argv[2]`
  // is the address that the desktop puts in place of `%u`. The program posts it to
  // KORVANE_OPEN_EXTERNAL, which must be in its inherited environment, and hands the link from the
  // answer to xdg-open.
  const body = `#!${process.execPath}
    const body = JSON.stringify({ url: process.argv[2] });
    const headers = { "content-type": "application/json" };
    fetch(process.env.KORVANE_OPEN_EXTERNAL, { method: "POST", headers, body })
      .then((response) => response.json())
      .then(({ link }) => require("node:child_process").spawnSync("xdg-open", [link]));`;
  // The execute bits are needed because the desktop entry runs the file directly.
  writeFileSync(program, body, { mode: 0o755 });
  const entries = join(home, ".local/share/applications");
  mkdirSync(entries, { recursive: true });
  writeFileSync(
    join(entries, "visitor.desktop"),
    `[Desktop Entry]\nType=Application\nName=Visitor\nExec=${program} %u\n`,
  );
  const config = join(home, ".config");
  mkdirSync(config, { recursive: true });
  // Only plain http goes to the visitor; the link it opens has another scheme and finds its
  // handler elsewhere.
  writeFileSync(join(config, "mimeapps.list"), "[Default Applications]\nx-scheme-handler/http=visitor.desktop\n");
}
