/*
 * Takes the running app through bad endings and awkward arrivals: a closed terminal, foreign
 * links, a locked keyring, a hanging service and crashed processes. Each test starts an app,
 * brings about one mishap and then looks at what is left, in the window, the log, the health
 * journal or the files. Log and journal only grow, so the tests note their length first and judge
 * what came after. Things happen in several processes at once, hence the polling before most
 * checks.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { connect } from "./chatInWindow.ts";
import { ANN, ANN_AT_BETA, expectEverybodyOn, WANG } from "./expectEverybodyOn.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { untilShown } from "./onScreen.ts";
import { dialogsShown, findProcess, untilReady } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

/**
 * The lines whose message contains the text, leaving out the first `since` entries of the log.
 */
const logged = (app: Korvane, text: string, since = 0) =>
  app
    .log()
    .slice(since)
    .filter(({ message }) => message.includes(text));
/**
 * The link arrives through the event that Electron raises in a running app at a second launch, so
 * no second process is needed.
 */
const openLink = (app: Korvane, link: string) => app.test.emit("second-instance", [link]);
/**
 * A page that is just crashing or loading rejects the call. That counts as not connected, so a
 * poll goes on instead of failing.
 */
const isConnected = ({ page }: Korvane) =>
  page.call("agentAPI.getPortHealth").then(
    ({ connected }) => connected,
    () => false,
  );

/**
 * Needs only the two paths, so it serves the machine before the launch as well as the running app.
 */
const foldersOf = ({ home, paths }: Pick<Korvane, "home" | "paths">) => [
  paths.userDataDir,
  join(home, ".config/Korvane-diagnostics"),
];

/** In folders that others could read until now. */
const launch = shareKorvane({
  signIn: true,
  // The mode is set separately, since mkdir's own is cut by the umask and doesn't touch a folder
  // that exists.
  prepare(machine) {
    for (const folder of foldersOf(machine)) {
      mkdirSync(folder, { recursive: true });
      chmodSync(folder, 0o755);
    }
  },
});

test("closing the terminal quits in order", async () => {
  // `script` runs the command in a pseudo terminal. Each word gets its own quotes, so ["a", "b c"]
  // becomes exec 'a' 'b c', and exec leaves no shell between terminal and app. A word must not
  // contain a single quote.
  const inTerminal = (command: string[]) => ["script", "-qc", `exec '${command.join("' '")}'`, "/dev/null"];
  const app = await connect(await launchKorvane({ signIn: true, wrap: inTerminal }));
  await untilReady(app);

  app.process.kill("SIGKILL");

  await expect.poll(app.allProcessIds).toEqual([]);
  expect(app.healthJournal().findLast(({ observer }) => observer === "detached")).toMatchObject({
    stage: "final-exit",
  });
  // SQLite removes this file when the last connection closes properly, so a leftover would mean
  // that the database was cut off.
  expect(existsSync(`${app.paths.dbPath}-wal`)).toBe(false);
  expect(logged(app, "uncaughtException")).toEqual([]);
});

test("a link to a company that isn't one's own changes nothing, be it a switch or a sign-in", async () => {
  const app = await launch();
  // Failures are counted from here, over the whole test: two while signed in, a third after the
  // logout.
  const linesSoFar = app.log().length;
  const loggedSince = (text: string) => logged(app, text, linesSoFar);
  await expectEverybodyOn(app, ANN);
  await openLink(app, "korvane://workspace/switch?sessionId=x&accountId=a1&companyId=nonsense");
  await untilShown(app.page, "The link couldn't be followed");
  await openLink(app, `${app.services.signIn({ account: "a1" }).link}&companyId=nonsense`);
  await expect.poll(() => loggedSince("deep link handling failed")).toHaveLength(2);
  await expectEverybodyOn(app, ANN);

  // Signed out, the same link has more to do: Ann must be on again at the end although its company
  // is refused. The answer to the message box is laid down before the link that brings it up.
  await app.page.call("authAPI.logout");
  await app.test.answer("message", 1);
  await openLink(app, `${app.services.signIn({ account: "a1" }).link}&companyId=nonsense`);
  await expect.poll(() => loggedSince("deep link handling failed")).toHaveLength(3);
  await expectEverybodyOn(app, ANN);
  expect(loggedSince("auth.switch_company.started")).toEqual([]);
});

test("what is private stays so: in the folders, the log and the window's error reports", async () => {
  const app = await launch();
  // The mask drops the file type and keeps the permission bits. Both folders began as 0o755, so
  // the app has to narrow folders that it didn't create.
  expect(foldersOf(app).map((folder) => statSync(folder).mode & 0o777)).toEqual([0o700, 0o700]);

  await app.page.evaluate((home: string) => reportError(new Error(`can't open ${home}/a.csv`)), app.home);
  await expect
    .poll(() => app.services.errorReports())
    .toMatchObject([{ exception: { values: [{ value: "can't open ~/a.csv" }] } }]);

  // Each try writes a line of its own and reads the user from the log's last entry.
  const nameOnNextLine = () =>
    app.page.evaluate(() => console.info("who")).then(() => app.log().at(-1)?.user?.displayName);
  await expect.poll(nameOnNextLine).toBe("Ann Lee");
  await openLink(app, app.services.signIn({ account: "a2" }).link);
  const pending = () => app.page.call("authAPI.getPendingDeepLinkRequest");
  await expect.poll(pending).not.toBeNull();
  const { requestId } = await pending();
  await app.page.call("authAPI.resolvePendingDeepLinkRequest", { requestId, decision: "confirm" });
  await expectEverybodyOn(await connect(app), WANG);
  const namesOfWang = app.log().flatMap(({ user }) => (user?.accountId === "a2" ? [user.displayName] : []));
  // Without this the next check would also pass if no line named the second account at all.
  expect(namesOfWang).not.toEqual([]);
  expect(namesOfWang).not.toContain("Ann Lee");
  expect(logged(app, "[bridge] agent port arrived")[0]).toMatchObject({ source: "preload" });
});

test("a locked keyring costs one start, not the session; a launch during the shutdown starts again, with its link", async () => {
  const first = await launch();
  // Compared as raw text after the start without a keyring: that start may not use the session,
  // but it must not rewrite or drop it either.
  const stored = readFileSync(first.paths.authSessionPath, "utf8");
  const locked = await first.restart({ state: { secureStorage: false } });
  await untilShown(locked.page, "Sign in");
  expect(readFileSync(first.paths.authSessionPath, "utf8")).toBe(stored);

  // A frozen agent keeps the shutdown going for some seconds.
  process.kill((await locked.page.call("agentAPI.getContextState")).pid, "SIGSTOP");
  await untilReady(locked);
  // Noted before the signal, so that only stages of this shutdown count.
  const stagesBefore = locked.healthJournal().length;
  locked.process.kill("SIGTERM");
  const stages = () => locked.healthJournal().slice(stagesBefore);
  // The next launch has to fall into the shutdown, so it waits until the agent's part of it has
  // begun.
  await expect.poll(() => stages().map(({ stage }) => stage)).toContain("agent-shutdown");

  const app = await locked.launchAgain({
    args: ["korvane://workspace/switch?sessionId=x&accountId=a1&companyId=c2"],
    state: {},
  });

  // Only once the old process is gone can the window at Beta be the new one's, with the stored
  // session and the link both intact.
  await locked.exited;
  await expectEverybodyOn(app, ANN_AT_BETA);
});

test("Log out doesn't wait for a hanging service", async () => {
  const app = await launch();
  // The delay is twice the limit below, so a logout that waited for the answer couldn't pass.
  app.services.addFault({ path: "*/auth/logout", delayMs: 60_000 });
  const startedAt = performance.now();
  await app.page.call("authAPI.logout");
  // That is when the request itself gives up.
  expect(performance.now() - startedAt).toBeLessThan(30_000);
  await untilShown(app.page, "Sign in");
});

test("a crashed page and a killed browser come back by themselves; when it goes on, the user is asked", async () => {
  const app = await connect(await launch());
  // Dialogs shown before the first mishap are left out of the count.
  const questions = (await dialogsShown(app)).length;
  const newQuestions = async () => (await dialogsShown(app)).slice(questions);
  const killBrowser = async () => {
    // The loss must be in the log before anybody asks for the connection, or the old one could
    // still answer as connected.
    const losses = logged(app, "child-process-gone").length;
    process.kill(Number(findProcess(app, "--no-startup-window")), "SIGKILL");
    await expect.poll(() => logged(app, "child-process-gone").length).toBeGreaterThan(losses);
  };
  const crashPage = () => app.page.crash();
  // Button 0 is "Try again", so the app goes on by itself when the question comes.
  await app.test.answer("message", 0);

  // The check at the top of each round covers the round before it. The first three mishaps must
  // therefore pass without a question, and the one expected after the loop comes from the fourth.
  for (const mishap of [crashPage, killBrowser, crashPage, crashPage]) {
    expect(await newQuestions()).toEqual([]);
    await mishap();
    await expect.poll(() => isConnected(app)).toBe(true);
  }
  expect(await newQuestions()).toMatchObject([{ buttons: ["Try again", "Quit Korvane"] }]);

  // Quitting right after a crash: the page can't save its draft any more, and the quit must not
  // wait for it until the time runs out.
  await app.page.crash();
  await app.quit();
  expect(await app.exited).toBe(0);
  expect(logged(app, "Draft save timed out")).toEqual([]);
});
