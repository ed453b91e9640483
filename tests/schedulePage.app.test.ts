/*
 * Takes scheduled tasks through their life in the real window: created from a template, by call
 * and by hand, then renamed, refused a pause, and run while the window is closed. Where waiting
 * would take too long, the test writes to the app's database itself, adding past runs or bringing
 * a start time forward. The page is then checked against what the database and the app's own calls
 * report. The steps share one app and one store, so later ones rely on the tasks made earlier.
 */
import { join } from "node:path";
import { closeDatabase, createDatabase } from "@korvane/db";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { orderFault } from "./chatInWindow.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, untilGone, untilShown } from "./onScreen.ts";
import { launchWithPanel, THREAD, textOf, untilReads } from "./panelInWindow.ts";
import { reportedCodes } from "./processWatching.ts";
import { pressControl } from "./threadInWindow.ts";

const PAGE = "[data-slot=schedule-page]";
const EDITOR = "[data-slot=dialog-popup]";
const PANEL = "[data-slot=task-panel]";
const DAY_MS = 86_400_000;

test("tasks are made by hand, renamed and paused, run with the window closed, and all they did is found again", async () => {
  const app = await launchWithPanel();
  const { page } = app;
  const control = async (action: string, params: object) =>
    ((await page.call("agentAPI.control", { resource: "cronTask", action, params })) as { data: { id: string } }).data;
  const create = async (name: string, cron: string) =>
    (
      await control("create", {
        name,
        cron,
        requestTemplate: { input: "hello" },
        sessionPolicy: "new_session_per_run",
        modelRef: "auto",
      })
    ).id;
  // Opens and closes its own connection for each statement, beside the running app. It returns the
  // first column of the first row, or undefined when no row matches, which lets a poll wait for a
  // row to appear.
  function inStore<Result>(sql: string, ...values: unknown[]): Result {
    const store = createDatabase(join(app.paths.korvaneHome, "accounts/a1/companies/c1/store.sqlite"));
    const result = store
      .prepare(sql)
      .pluck()
      .get(...values);
    closeDatabase(store);
    return result as Result;
  }
  // The id is looked up by the name stored at that moment, so a renamed task has to be asked for
  // by its new name.
  const card = async (name: string) => {
    const id = inStore<string>("SELECT id FROM cron_task WHERE state ->> 'name' = ?", name);
    await page.waitFor(`article[data-task="${id}"]`);
    return `article[data-task="${id}"]`;
  };

  await openPage(page, "schedule");
  await pressControl(page, "Collect new reviews every day", PAGE);
  await page.waitFor(`${PAGE} [role=tab]`);
  const weekdays = await create("Weekday check", "30 9 * * 1-5");
  const hourly = await create("Price watch", "0 * * * *");
  // 2,000 hourly runs reach back about 83 days, just past the day 80 days ago that is opened
  // below. RETURNING 1 gives the helper a row to read, and SQLite makes all the inserts before
  // handing out the first.
  inStore(
    `WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 2000)
     INSERT INTO cron_run SELECT 'run' || n, ?, 'schedule', 'success', strftime('%Y-%m-%dT%H:%M:%fZ', 'now', -n || ' hours'),
       NULL, '2026-01-01T00:00:00.000Z', NULL, NULL, NULL, NULL FROM numbers
       ORDER BY n DESC RETURNING 1`,
    hourly,
  );

  // The page has looked for the first run already.
  await page.reload();
  await openPage(page, "schedule");

  const longAgo = new Date(Date.now() - 80 * DAY_MS);
  const titleOf = (date: Date) => date.toLocaleDateString("en", { year: "numeric", month: "long" });
  const title = titleOf(longAgo);
  await clickOn(page, "Tasks");
  await clickOn(page, "Calendar");
  await untilReads(page, `${PAGE} h2`, titleOf(new Date()));
  // Goes back month by month, since 80 days can cross two or three month ends. Waiting for the
  // title to change after each click keeps the loop from reading the old title and going a month
  // too far.
  for (;;) {
    const shown = await textOf(page, `${PAGE} h2`);
    if (shown === title) break;
    await page.click('button[aria-label="Previous month"]');
    await expect.poll(() => textOf(page, `${PAGE} h2`)).not.toBe(shown);
  }
  // Padding gives the form the calendar's time elements use, so 5 March 2026 becomes 2026-03-05.
  const date = [longAgo.getFullYear(), longAgo.getMonth() + 1, longAgo.getDate()].map((it) => `${it}`.padStart(2, "0"));
  const dayText = () =>
    page.evaluate(
      (day: string) => document.querySelector(`time[datetime="${day}"]`)?.closest(".group")?.textContent ?? "",
      date.join("-"),
    );
  // An hourly task ran 24 times that day: two runs are drawn in the cell and 22 are behind the
  // button. The list it opens must therefore have a 24th entry.
  await expect.poll(dayText).toMatch(/Price watch.*\+22 more/);
  await page.click(`.group:has(> div > time[datetime="${date.join("-")}"]) button:last-child`);
  await page.waitFor("[data-slot=popover-content] [data-status=done]:nth-child(24)");
  await page.press("Escape");
  expect(await accessibilityFaults(page, PAGE)).toEqual([]);

  await clickOn(page, "Tasks");
  await page.click(`${await card("Weekday check")} button[aria-label="More actions"]`);
  await clickOn(page, "Edit scheduled task");
  await page.click(`${EDITOR} input`);
  // End puts the cursor behind the present name, so the typing adds to "Weekday check" instead of
  // replacing it.
  await page.press("End");
  await page.type(" of stock");
  expect(await accessibilityFaults(page, EDITOR)).toEqual([]);
  await clickOn(page, "Save");
  await untilGone(page, "Use template");
  // The schedule, status and request are compared too, because saving a new name must leave them
  // as they were.
  expect(await control("get", { id: weekdays })).toMatchObject({
    name: "Weekday check of stock",
    cron: "30 9 * * 1-5",
    status: "enabled",
    requestTemplate: { input: "hello" },
  });

  await orderFault(app, { control: "cronTask.pause", error: { code: "INTERNAL_ERROR", message: "No" } });
  await page.click(`${await card("Price watch")} [role=switch]`);
  await untilShown(page, "Failed to pause the scheduled task");
  // After the refusal the switch has to stand at on again, as the task was not paused.
  await page.waitFor(`${await card("Price watch")} [role=switch][aria-checked=true]`);

  await page.click(`${PAGE} header button[aria-label="More actions"]`);
  await clickOn(page, "Create manually");
  await page.waitFor(`${EDITOR} input:focus`);
  await page.type("Greeting");
  await page.click(`${EDITOR} [role=textbox][contenteditable]`);
  await page.type("hello");
  await page.click(`${EDITOR} button[aria-label^="Schedule:"]`);
  await page.click("input[aria-label='Time of day']");
  await page.press("Control+a");
  // Cutting the time to hours and minutes drops the seconds: at 14:04:30 it types 14:05, which is
  // 30 seconds away. The start is thus at most a minute ahead.
  await page.type(new Date(Date.now() + 60_000).toTimeString().slice(0, 5));
  await page.press("Escape");
  await page.press("Escape");
  await clickOn(page, "Save");
  await untilShown(page, "was created and enabled. First run: ");
  // Up to a minute is long for a test, so the stored time is brought forward. Any change re-arms the timer.
  const greeting = inStore<string>(
    "UPDATE cron_task SET state = json_set(state, '$.next.at', ?) WHERE state ->> 'name' = 'Greeting' RETURNING id",
    Date.now() + 2_000,
  );
  await control("update", { id: greeting, name: "Greeting" });
  await page.close();
  // The call is still answered with the window hidden, so the app goes on running, and the task
  // has to run in that state.
  await expect.poll(() => page.call("desktopAPI.getWindowVisibility")).toBe(false);
  // There is no row until the task starts, and the stored start is two seconds away, so the poll
  // gets 30 seconds instead of the short default.
  await expect
    .poll(() => inStore("SELECT status FROM cron_run WHERE task_id = ?", greeting), { timeout: 30_000 })
    .toBe("success");

  await app.test.clickTray("Open Korvane");
  await clickOn(page, "Tasks");
  await page.click(`${await card("Greeting")} h2 button`);
  await page.waitFor(`${PANEL} [data-run=success]`);
  expect(await accessibilityFaults(page, PAGE)).toEqual([]);
  // Follows the finished run to its session, whose thread must hold the text typed into the task.
  await clickOn(page, "View");
  await untilReads(page, THREAD, "hello");
  // The refused pause, once.
  expect(reportedCodes(app)).toEqual(["INTERNAL_ERROR"]);
}, 240_000);
