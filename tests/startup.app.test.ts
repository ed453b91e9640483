import { spawnSync } from "node:child_process";
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { type Korvane, launchKorvane, MAIN_SCRIPT } from "./launchKorvane.ts";
import { dialogsShown, findProcess, reportedCodes, untilReady, withSabotage } from "./processWatching.ts";

const crashMarker = ({ home }: Korvane) =>
  JSON.parse(readFileSync(join(home, ".config/Korvane-diagnostics/prod/crash-session.json"), "utf8"));

test("starts, and quits through every stage in order without leaving a process or a complaint", async () => {
  const app = await launchKorvane();
  await untilReady(app);
  expect(await app.page.evaluate(() => document.getElementById("settings")?.textContent)).toContain(app.services.url);
  expect(existsSync(app.paths.dbPath)).toBe(true);

  await app.quit();

  expect(await app.exited).toBe(0);
  await expect.poll(app.allProcessIds).toEqual([]);
  const story = app.healthJournal().filter(({ observer }) => observer === "detached");
  expect(story.filter(({ type }) => type.startsWith("main-exited"))).toEqual([]);
  const changes = story.filter(({ type, phase }) => type === "main-stage-changed" && phase === "shutdown");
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
  expect(existsSync(`${app.paths.dbPath}-wal`)).toBe(false);
  expect(crashMarker(app).state).toBe("clean-exit");
  expect(reportedCodes(app)).toEqual([]);
});

test("Ctrl+C, which a terminal sends to the helpers too, quits in order however often it is pressed", async () => {
  const app = await launchKorvane({ signIn: true });
  await untilReady(app);
  await expect.poll(() => app.page.call("agentAPI.getPortHealth")).toMatchObject({ connected: true });

  for (const helper of ["agent.js", "healthObserver.js"]) process.kill(Number(findProcess(app, helper)), "SIGINT");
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
  await app.quit();

  expect(await app.exited).toBe(0);
  await expect.poll(app.allProcessIds).toEqual([]);
  expect(app.healthJournal().filter(({ type }) => type.startsWith("main-exited"))).toEqual([]);
  expect(await dialogsShown(app)).toEqual([]);
});

test("a second launch brings the first forward, hands over its link, and leaves its crash session alone", async () => {
  const first = await launchKorvane();
  await untilReady(first);
  const marker = crashMarker(first);
  await first.page.close();

  const plain = await first.launchAgain();
  expect(await plain.exited).toBe(0);
  await first.page.waitFor("#app");

  const linksHeard = () => first.page.heard("desktopAPI.onDeepLink");
  await linksHeard();
  const withLink = await first.launchAgain({ args: ["korvane://inbox?secret=1"] });
  expect(await withLink.exited).toBe(0);
  await expect.poll(linksHeard).toEqual(["korvane://inbox?secret=1"]);

  expect([...plain.processIds(), ...withLink.processIds()]).toEqual([]);
  expect(crashMarker(first)).toEqual(marker);
  expect(reportedCodes(first)).toEqual([]);
  expect(JSON.stringify(first.log())).not.toContain("secret=1");
});

const breakDatabase = ({ paths }: Pick<Korvane, "paths">) => writeFileSync(paths.dbPath, "no database ".repeat(100));

test('a broken database ends in "Startup Failed", which can open the data folder and says what helps', async () => {
  const app = await launchKorvane({ prepare: breakDatabase });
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

  renameSync(app.paths.dbPath, `${app.paths.dbPath}.damaged`);
  await untilReady(await app.launchAgain());
});

test("restored data that doesn't start leads to the recovery profile, with a folder of its own", async () => {
  const app = await launchKorvane({ prepare: breakDatabase, args: ["--quorell-verify-restored-data"] });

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
});

test("a broken pipe is survived; two bugs are reported and shown once, and end the process", async () => {
  const { env, sabotage } = withSabotage();
  const app = await launchKorvane({ env });
  await untilReady(app);

  await sabotage(app, `throw Object.assign(new Error("write EPIPE"), { code: "EPIPE" })`);
  await expect.poll(() => reportedCodes(app)).toEqual(["TRANSIENT_IO"]);
  await app.test.answer("message", 0);
  await sabotage(app, `setImmediate(() => { throw new Error("second") }); throw new Error("first")`);

  expect(await app.exited).toBe(1);
  expect(await dialogsShown(app)).toMatchObject([{ title: "Unexpected Error", detail: "first" }]);
  expect(reportedCodes(app)).toEqual(["TRANSIENT_IO", "MAIN_FATAL"]);
  expect(crashMarker(app).state).toBe("fatal-reported");
});

test.each([
  { args: ["korvane://inbox", "--korvane-watchdog"], env: {} },
  { args: [], env: { KORVANE_WATCHDOG_PARENT_PID: "1" } },
])("as a watchdog without its assignment the executable ends with code 2: %j", ({ args, env }) => {
  expect(spawnSync(process.execPath, [MAIN_SCRIPT, ...args], { env }).status).toBe(2);
});
