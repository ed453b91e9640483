/*
 * Drives a launched app through its window as one long scenario, from sign-in and chats to
 * plugins, a backup and a second launch. The helpers share one app, so each starts from the state
 * that the one before left, and they wait for a result on the screen before the next goes on.
 * Between stretches the same check looks for accessibility faults, raw text keys and renderer
 * errors. The order matters beyond neighbours: words typed into a plan early on are what the
 * second app must still show after restoring the backup.
 */
import { join } from "node:path";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import type { LogLine } from "../src/main/telemetry/log/MainLog.ts";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import { chooseOption, HOME, HOME_FIELD, openTemplate } from "./homeInWindow.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { chooseCompany, openPage, SHOWN_PAGE } from "./navigationInWindow.ts";
import { clickOn, screenText } from "./onScreen.ts";
import { CARD, SHOWN_TAB, sendInNewSession, THREAD, untilReads } from "./panelInWindow.ts";
import { expectLastRow, pressControl, THREAD_ROWS } from "./threadInWindow.ts";

/**
 * Matches only options that can be pressed, so waiting for it also waits until the card takes an
 * answer.
 */
const OPTION = `${CARD} [data-slot=option]:enabled`;
/**
 * Needs a capital after the separator, so ordinary text doesn't count: "chat:newSession" matches,
 * "settings.json" doesn't.
 */
const TEXT_KEY = /\b(analysis|appstore|browser|chat|common|inbox|plugins|schedule|settings|skills)[:.][a-z]+[A-Z]\w*/;
/**
 * For polls on slow steps: it replaces the 30 seconds that the test configuration gives every
 * poll.
 */
const patiently = { timeout: 60_000, interval: 100 };

/** Nothing on the screen, or behind it, that somebody would have to put up with. */
async function expectSoundScreen({ page, log }: Korvane): Promise<void> {
  expect(await accessibilityFaults(page)).toEqual([]);
  expect(await screenText(page)).not.toMatch(TEXT_KEY);
  // Both conditions must hold: warnings, and errors that come from another source than the
  // renderer, don't fail the check.
  const isFault = ({ level, source }: LogLine) => level === "error" && source === "renderer";
  expect(log().filter(isFault)).toEqual([]);
}

async function fillTemplate(page: TestPage): Promise<void> {
  await openTemplate(page, "广告投放", "出价与预算优化");
  await chooseOption(page, "广告账号", "Acme Ads 10");
  await chooseOption(page, "广告活动名称", "Desk lamp auto");
  await clickOn(page, "填入对话");
  // Enter goes to whatever has the focus, so the filled field must have it, and Send must be
  // enabled, before the key is pressed.
  await page.waitFor(`${HOME_FIELD}:focus`);
  await page.waitFor(`${HOME} button[aria-label=Send]:enabled`);
  await page.press("Enter");
  await expectLastRow(page, /These are sample figures/);
}

async function answerQuestions(page: TestPage): Promise<void> {
  await sendInNewSession(page, "ask");
  // The same card selector serves all three questions. Waiting for each question's own words keeps
  // an answer from landing on the one before.
  await untilReads(page, CARD, "Which period");
  // The only question that gets an answer. The last row must quote it as "Last 7 days", while the
  // two that follow are skipped.
  await page.click(OPTION);
  await untilReads(page, CARD, "Which figures");
  await pressControl(page, "Skip", CARD);
  await untilReads(page, CARD, "anything else");
  await pressControl(page, "Skip", CARD);
  await expectLastRow(page, /should the report cover\? Last 7 days/);
}

async function approveEditedPlan(page: TestPage): Promise<void> {
  await sendInNewSession(page, "plan the autumn sale");
  await page.waitFor(OPTION);
  await page.click(`${THREAD} button[aria-label^="Open plan"]`);
  // The click puts the caret into the first step of the plan, and End moves it behind the text, so
  // that the typed words are appended and don't split the step.
  await page.click(`${SHOWN_PAGE} [role=textbox] ol > li:nth-child(1)`);
  await page.press("End");
  await page.type(" Leave out flasks.");
  // Comes after the edit, because the last row has to repeat the added words and not just the plan
  // as it was proposed.
  await page.click(OPTION);
  await expectLastRow(page, /worked through the plan.*Leave out flasks/);
}

async function readFileAndReplay(app: Korvane): Promise<void> {
  const { page } = app;
  await sendFromComposer(page, "files for the week");
  await expectLastRow(page, /The report is ready/);
  // The list of new files has opened by itself.
  await clickOn(page, "summary.md");
  await untilReads(page, SHOWN_PAGE, "453 orders in seven days.");
  await expectSoundScreen(app);
  // Asks for a collapsed row, since a click on an expanded one would close it again.
  await page.click(`${THREAD_ROWS}:last-child button[aria-label^="Execution"][aria-expanded=false]`);
  await pressControl(page, "Wrote", THREAD);
  await untilReads(page, "[data-slot=replay]", "average.py");
}

async function browseStore(page: TestPage): Promise<void> {
  await openPage(page, "browser");
  await page.click("tr[data-store=s1] button");
  // The store must be running before a session is asked to browse it.
  await page.waitFor("tr[data-store=s1][data-status=running]");
  await sendInNewSession(page, "browse s1");
  await expect.poll(() => screenText(page), patiently).toContain("I saved a picture of it as well.");
}

async function findScheduledResult(app: Korvane): Promise<void> {
  const { page } = app;
  await openPage(page, "schedule");
  await pressControl(page, "Collect new reviews every day", "[data-slot=schedule-page]");
  await clickOn(page, "Tasks");
  await page.click("article[data-task] button[aria-haspopup=menu]");
  await clickOn(page, "Run now");
  // The inbox is opened only after the run has succeeded, as the notice looked for there tells of
  // a finished task.
  await page.waitFor("[data-slot=task-panel] [data-run=success]");
  await expectSoundScreen(app);
  await openPage(page, "inbox");
  await untilReads(page, "[data-slot=inbox-list]", "A task is done");
}

async function installPlugin(page: TestPage): Promise<void> {
  await openPage(page, "appstore");
  await page.click('[aria-label="Connect Lark"]');
  await untilReads(page, CARD, "Authorize Korvane");
  await page.click(OPTION);
  await expectLastRow(page, /Lark is connected as Ann Lee/);
}

async function installBoard(page: TestPage): Promise<void> {
  await openPage(page, "analysis");
  await page.movePointer("article[data-template=vendor-sales]");
  await pressControl(page, "Install", "article[data-template=vendor-sales]");
  await clickOn(page, "Confirm");
  await untilReads(page, SHOWN_TAB, "Vendor sales");
  // The tab's title alone doesn't show that the board works, so this also waits for the mark that
  // its frame has loaded.
  await page.waitFor(`${SHOWN_PAGE} iframe[data-loaded]`);
}

async function changeCompany(page: TestPage, name: string): Promise<void> {
  await chooseCompany(page, name);
  await clickOn(page, "Continue switching");
  // The quotes are needed: a name with a space, such as "Beta Trading", isn't valid as a bare
  // attribute value.
  await page.waitFor(`[data-company="${name}"]`);
  await page.pointOf(MESSAGE_FIELD);
}

async function backUp({ page, test }: Korvane, path: string): Promise<void> {
  await openPage(page, "settings");
  await clickOn(page, "Data & Migration");
  // The answer to the save dialog is set up before the click that asks for it. The import does the
  // same with its open dialog, which takes a list of paths.
  await test.answer("save", path);
  await clickOn(page, "Export local data");
  await expect.poll(() => screenText(page), patiently).toContain("Local data exported.");
}

async function restore({ page, test, exited }: Korvane, path: string): Promise<void> {
  // Starts on the first screen of a newly launched app: nobody has signed in and no page has been
  // opened.
  await clickOn(page, "Import backup data");
  await test.answer("open", [path]);
  await clickOn(page, "Select backup file");
  await page.click("[role=checkbox]");
  await clickOn(page, "Import and restart");
  // The last click makes the app restart, so the step is over when `exited` resolves and not when
  // the click returns.
  await exited;
}

// One test holds the whole day, so it gets 400 seconds instead of the configured 180.
test("a newcomer's day, from the first sign-in to a new computer", { timeout: 400_000 }, async () => {
  const env = { KORVANE_AGENT_SPEED: "0.1" };
  const app = await launchKorvane({ env });
  const { page } = app;
  await page.resize(1440, 900);
  await clickOn(page, "Sign in");

  await fillTemplate(page);
  await answerQuestions(page);
  await expectSoundScreen(app);
  await approveEditedPlan(page);
  await readFileAndReplay(app);
  await expectSoundScreen(app);
  await browseStore(page);
  await expectSoundScreen(app);
  await findScheduledResult(app);
  await expectSoundScreen(app);
  await installPlugin(page);
  await expectSoundScreen(app);
  await installBoard(page);
  await expectSoundScreen(app);
  await changeCompany(page, "Beta Trading");
  // The file lies in the first app's home, which therefore has to last until the second app has
  // read it.
  const backupPath = join(app.home, "ann.quorell-backup.zip");
  await backUp(app, backupPath);
  await expectSoundScreen(app);

  const next = await launchKorvane({ env });
  await restore(next, backupPath);
  await clickOn(next.page, "Sign in");
  await pressControl(next.page, "Chat history");
  await pressControl(next.page, "Plan the autumn sale", "[data-slot=popover-content]");
  // These words were typed into the plan by hand, so finding them shows that the backup carried
  // the edited session over.
  await untilReads(next.page, THREAD, "Leave out flasks.");
  await expectSoundScreen(next);
});
