/*
 * Tests how the application starts and ends: with a broken database, with services that refuse or
 * hang, when launched twice, and when it is told to quit or crashes. Besides the page, the tests
 * watch what lies outside it, such as exit codes, processes, dialogs, the crash marker and the
 * health journal. Many checks therefore come after `exited`, when the page can no longer be asked.
 */
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { patiently } from "./chatInWindow.ts";
import { type Korvane, launchKorvane, MAIN_SCRIPT } from "./launchKorvane.ts";
import { chooseCompany, openCompanyList } from "./navigationInWindow.ts";
import { clickOn, screenText, untilGone, untilShown } from "./onScreen.ts";
import { dialogsShown, findProcess, reportedCodes, untilReady, untilVisible, withSabotage } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const launch = shareKorvane();

const crashMarker = ({ home }: Korvane) =>
  JSON.parse(readFileSync(join(home, ".config/Korvane-diagnostics/prod/crash-session.json"), "utf8"));

const settingsOfPage = ({ page }: Korvane) => page.evaluate(() => document.getElementById("settings")?.textContent);

/**
 * 1200 bytes of plain text. SQLite expects its own header at the start of a file and answers "file
 * is not a database".
 */
const breakDatabase = ({ paths }: Pick<Korvane, "paths">) => writeFileSync(paths.dbPath, "no database ".repeat(100));

test('a broken database ends in "Startup Failed", which can open the data folder and says what helps', async () => {
  const app = await launch({ prepare: breakDatabase });
  // The buttons count from 0, so 1 is "Open Data Directory". The folder's opening is the second
  // record below.
  await app.test.answer("message", 1);

  expect(await app.exited).toBe(1);
  expect(await app.test.recorded()).toMatchObject([
    {
      data: {
        title: "Startup Failed",
        detail: expect.stringMatching(/^The file korvane\.db in .* is damaged\. .*\n\nfile is not a database$/),
        buttons: ["Quit", "Open Data Directory"],
      },
    },
    { kind: "opened", data: { path: app.paths.userDataDir } },
  ]);
  expect(reportedCodes(app)).toEqual(["STARTUP_FAILED"]);
  await expect.poll(app.allProcessIds).toEqual([]);

  // The damaged file is moved aside, and the same data folder must then start normally.
  renameSync(app.paths.dbPath, `${app.paths.dbPath}.damaged`);
  await untilReady(await app.launchAgain());
});

test("restored data that doesn't start leads to the recovery profile, with a folder of its own and the same services", async () => {
  // Handed over empty and filled by `prepare`, so it must stay the same object and be changed in
  // place.
  const env: Record<string, string> = {};
  const app = await launchKorvane({
    env,
    args: ["--quorell-verify-restored-data"],
    prepare(machine) {
      breakDatabase(machine);
      // Only the settings file in the user's own folder names them.
      for (const name of Object.keys(machine.services.env)) env[name] = "";
    },
  });

  // On a busy machine the watchdog may cut the process's last moments short; its successor is on its way by then.
  await app.exited;
  await app.page.waitFor("#app");
  await expect
    .poll(() => app.test.recorded())
    .toMatchObject([
      { kind: "relaunch", data: { args: [MAIN_SCRIPT, "--quorell-data-recovery"] } },
      { kind: "dialog", data: { title: "Recovery profile started" } },
    ]);
  expect(existsSync(`${app.paths.userDataDir} Recovery/korvane.db`)).toBe(true);
  expect(await settingsOfPage(app)).toContain(app.services.url);
});

test("the sign-in screen has no accessibility fault, until one is put there", async () => {
  const { page } = await launch();
  await untilShown(page, "Sign in");
  expect(await accessibilityFaults(page)).toEqual([]);
  // A button without a name is a known fault. Finding it shows that the empty list above came from
  // a check that works.
  await page.evaluate(() => void document.querySelector("main")?.append(document.createElement("button")));
  expect(await accessibilityFaults(page)).toEqual([expect.stringMatching(/^button-name: <button>/)]);
});

/** The first one is the main process's, before it commits the session. */
const PAGES_ACCESS_CALLS = { path: "/identity/v1/auth/me", skip: 1 };

/** Where Tab puts the focus: on a control that is in sight, on one under a cover, or nowhere. */
async function tabStop(page: TestPage): Promise<string> {
  await page.press("Tab");
  return page.evaluate(() => {
    if (document.activeElement === document.body) return "nowhere";
    // Looks at one point, 9 pixels from the right edge and 99 from the top, and not at the focused
    // element: a cover there counts as lying over the whole page.
    return document.elementFromPoint(innerWidth - 9, 99)?.closest("[data-cover]") ? "covered" : "in sight";
  });
}

async function expectNothingCoveredInReach(page: TestPage): Promise<void> {
  // The three presses run one after the other, so this looks at three successive stops. "nowhere"
  // is allowed, as a covered page may have nothing to focus.
  expect([await tabStop(page), await tabStop(page), await tabStop(page)]).not.toContain("covered");
}

test("access that is unavailable offers Retry, and comes back unasked", async () => {
  const { page, services } = await launch();
  services.addFault({ ...PAGES_ACCESS_CALLS, status: 503 });
  await clickOn(page, "Sign in");
  await expect
    .poll(() => screenText(page), patiently)
    .toMatch(/Access blocked.*access-unavailable.*Retry.*Sign in again/s);
  expect(await accessibilityFaults(page)).toEqual([]);
  // Nothing is clicked after this, so the page has to try again by itself.
  services.clearFaults();
  await expect.poll(() => screenText(page), patiently).toContain("Ann Lee");
});

test("a committed session whose access hangs is never called a failed login", async () => {
  const { page, services } = await launch();
  services.addFault({ ...PAGES_ACCESS_CALLS, hang: true });
  await page.evaluate(() => {
    const { body } = document;
    // The attribute stays once it is set, so a message that was shown only for a moment is found
    // at the end too.
    const note = () => body.textContent.includes("Login failed") && body.toggleAttribute("data-login-failed", true);
    new MutationObserver(note).observe(body, { childList: true, subtree: true });
  });
  await clickOn(page, "Sign in");
  // Three tries of 10 s each outlast the 30 s that a sign-in has.
  await expect.poll(() => screenText(page), { ...patiently, interval: 1000 }).toContain("Network error");
  expect(await page.evaluate(() => document.body.hasAttribute("data-login-failed"))).toBe(false);
});

test("no key reaches what the starting mask or a company switch covers", async () => {
  const app = await launch();
  await app.signIn();
  const { page } = app;
  await untilShown(page, "Ann Lee");
  // The page stays under the mask until its port comes, at the third try.
  for (let delivery = 0; delivery < 2; delivery++) await app.test.loseNext("agent:renderer-port");
  // Asked for while the agent can still answer. Once it is stopped, its process can be reached
  // only by this number.
  const { pid } = await page.call("agentAPI.getContextState");
  await page.reload();
  await untilShown(page, "Ann Lee");
  await expectNothingCoveredInReach(page);
  await untilGone(page, "is starting");
  await expect.poll(() => tabStop(page)).toBe("in sight");

  // A stopped agent can't take part in the switch, so the cover stays for as long as the test
  // needs it. SIGCONT lets the same process go on.
  process.kill(pid, "SIGSTOP");
  await chooseCompany(page, "Beta Trading");
  await untilShown(page, "Switching company");
  await expectNothingCoveredInReach(page);
  process.kill(pid, "SIGCONT");
  await untilGone(page, "Switching company");
  await expect.poll(() => tabStop(page)).toBe("in sight");
});

test("a refusal is shown at once, in the service's words", async () => {
  const { page, services, signIn } = await launch();
  await signIn();
  const companies = { path: "/identity/v1/auth/workspaces" };
  services.addFault({ ...companies, status: 404 });
  services.addFault({ path: "/identity/v1/workspaces", status: 400, body: { message: "This name is taken." } });
  await openCompanyList(page);
  await untilShown(page, "Unable to load organizations");
  // One call only: a refusal isn't tried again, unlike a service that is unavailable.
  expect(services.calls(companies)).toHaveLength(1);

  await clickOn(page, "Create organization");
  await page.click("#create-organization-name");
  await page.type("Acme");
  await page.press("Enter");
  await untilShown(page, "This name is taken.");
  expect(await accessibilityFaults(page)).toEqual([]);
});

test("a second launch brings the first forward as it was, hands over its link, and leaves its crash session alone", async () => {
  const first = await launch();
  await untilReady(first);
  const marker = crashMarker(first);
  // A value on the window is lost when the page loads anew. Finding it at the end shows that the
  // page was only hidden and brought back.
  await first.page.evaluate(() => Reflect.set(window, "mark", "as it was"));

  await first.page.close();
  await untilVisible(first, false);
  const plain = await first.launchAgain();
  // The second process ends by itself with code 0, and the first window appears without anything
  // else being done to it.
  expect(await plain.exited).toBe(0);
  await untilVisible(first, true);

  const linksHeard = () => first.page.heard("desktopAPI.onDeepLink");
  // Called once before the link is sent, so that the page is listening by then.
  await linksHeard();
  await first.page.call("desktopAPI.windowControls.close");
  await untilVisible(first, false);
  const withLink = await first.launchAgain({ args: ["korvane://inbox?secret=1"] });
  expect(await withLink.exited).toBe(0);
  await untilVisible(first, true);
  await expect.poll(linksHeard).toEqual(["korvane://inbox?secret=1"]);

  expect(await first.page.evaluate(() => Reflect.get(window, "mark"))).toBe("as it was");
  expect(await dialogsShown(first)).toEqual([]);
  // Neither of the later launches may leave a process behind.
  expect([...plain.processIds(), ...withLink.processIds()]).toEqual([]);
  expect(crashMarker(first)).toEqual(marker);
  expect(reportedCodes(first)).toEqual([]);
  // The page got the link whole, but what follows its question mark must not reach the log.
  expect(JSON.stringify(first.log())).not.toContain("secret=1");
});

test("a second npm start leaves the files alone with which Korvane runs", async () => {
  const app = await launch();
  // The first must already be running from the built files when the second start comes.
  await app.page.waitFor("body");
  const second = await app.launchAgain({ wrap: () => ["npm", "start"] });
  expect(await second.exited).toBe(0);
  expect(second.output()).toContain("already running");
});

test("starts, and quits through every stage in order without leaving a process or a complaint", async () => {
  const app = await launch();
  await untilReady(app);
  expect(await settingsOfPage(app)).toContain(app.services.url);
  expect(existsSync(app.paths.dbPath)).toBe(true);
  // Kept for later: the journal is filtered by it, and after the quit there is no process left to
  // ask.
  const mainPid = await app.mainPid();

  await app.quit();

  expect(await app.exited).toBe(0);
  await expect.poll(app.allProcessIds).toEqual([]);
  // Only what the detached observer wrote about this main process. Other observers and processes
  // have entries of their own.
  const story = app.healthJournal().filter(({ observer, pid }) => observer === "detached" && pid === mainPid);
  expect(story.filter(({ type }) => type.startsWith("main-exited"))).toEqual([]);
  const changes = story.filter(({ type, phase }) => type === "main-stage-changed" && phase === "shutdown");
  // The whole list is compared, so a stage that is missing, repeated or out of order fails the
  // test.
  expect(changes.map(({ stage }) => stage)).toEqual([
    "quit-requested",
    "shutdown-started",
    "ipc-dispose",
    "auth-dispose",
    "browser-shutdown",
    "agent-shutdown",
    "database-close",
    "cleanup-complete",
    "error-report-flush",
    "shutdown-complete",
    "final-exit",
  ]);
  // SQLite removes this file when the last connection closes properly. If it is still there, the
  // database was not closed in order.
  expect(existsSync(`${app.paths.dbPath}-wal`)).toBe(false);
  expect(crashMarker(app).state).toBe("clean-exit");
  expect(reportedCodes(app)).toEqual([]);
});

test("Ctrl+C, which a terminal sends to the helpers too, quits in order however often it is pressed", async () => {
  const app = await launchKorvane({ signIn: true });
  await untilReady(app);
  await expect.poll(() => app.page.call("agentAPI.getPortHealth")).toMatchObject({ connected: true });

  // A terminal sends the signal to its whole foreground group, so the helpers get it here as well,
  // before the main process does.
  for (const helper of ["agent.js", "healthObserver.js"]) process.kill(Number(findProcess(app, helper)), "SIGINT");
  // Every 5 ms until the process has ended. `finally` stops the timer even if the waiting fails.
  const pressing = setInterval(() => app.process.kill("SIGINT"), 5);
  await app.exited.finally(() => clearInterval(pressing));

  await expect.poll(app.allProcessIds).toEqual([]);
  expect(app.healthJournal().findLast(({ observer }) => observer === "detached")).toMatchObject({
    stage: "final-exit",
  });
  expect(existsSync(`${app.paths.dbPath}-wal`)).toBe(false);
  expect(app.log().filter(({ level, message }) => level === "error" && message.includes("process-gone"))).toEqual([]);
  expect(reportedCodes(app)).toEqual([]);
});

test("a quit in the middle of start-up is an ordered one too", async () => {
  const app = await launchKorvane();
  // Comes without waiting for the application to be ready, which is the point of this test.
  await app.quit();

  expect(await app.exited).toBe(0);
  await expect.poll(app.allProcessIds).toEqual([]);
  expect(app.healthJournal().filter(({ type }) => type.startsWith("main-exited"))).toEqual([]);
  expect(await dialogsShown(app)).toEqual([]);
});

test("a broken pipe is survived; two bugs are reported and shown once, and end the process", async () => {
  const { env, sabotage } = withSabotage();
  const app = await launchKorvane({ env });
  await untilReady(app);

  // The code on the error is what a write to a closed pipe carries. It is reported as transient,
  // and the process goes on to the next step.
  await sabotage(app, `throw Object.assign(new Error("write EPIPE"), { code: "EPIPE" })`);
  await expect.poll(() => reportedCodes(app)).toEqual(["TRANSIENT_IO"]);
  // Answers the dialog that the next error brings, so it has to be set before.
  await app.test.answer("message", 0);
  // `setImmediate` is called before the throw, so the second error comes after the first, while
  // that one is being dealt with. One dialog and one report are expected, both for "first".
  await sabotage(app, `setImmediate(() => { throw new Error("second") }); throw new Error("first")`);

  expect(await app.exited).toBe(1);
  expect(await dialogsShown(app)).toMatchObject([{ title: "Unexpected Error", detail: "first" }]);
  expect(reportedCodes(app)).toEqual(["TRANSIENT_IO", "MAIN_FATAL"]);
  expect(crashMarker(app).state).toBe("fatal-reported");
});

// Each case has only half of what a watchdog needs: the argument without the variable, or the
// variable without the argument. The first also carries a link, which must not turn it into an
// ordinary launch.
test.each([
  { args: ["korvane://inbox", "--korvane-watchdog"], env: {} },
  { args: [], env: { KORVANE_WATCHDOG_PARENT_PID: "1" } },
])("as a watchdog without its assignment the executable ends with code 2: %j", ({ args, env }) => {
  // `env` replaces the whole environment, so nothing from the test's own process can supply the
  // missing half.
  expect(spawnSync(process.execPath, [MAIN_SCRIPT, ...args], { env }).status).toBe(2);
});
