/*
 * Drives scheduled tasks through the whole application: one test lets a task made in the chat
 * fire, ask and be answered, the other works the schedule page, its editor and the tray. Requests
 * go to the agent through control, while inStore opens the company's database file directly, to
 * shift due times and to plant old runs. A shifted time has to be followed by an update through
 * the agent, which re-arms the timer. Both tests share one application, so each keeps to a company
 * of its own.
 */
import { join } from "node:path";
import { chatRequest } from "@korvane/agent-core/testing";
import { closeDatabase, createDatabase } from "@korvane/db";
import type { InboxEventRecord } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, orderFault, snapshot } from "./chatInWindow.ts";
import { ANN, ANN_AT_BETA, expectEverybodyOn } from "./expectEverybodyOn.ts";
import type { Korvane } from "./launchKorvane.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, untilGone, untilShown } from "./onScreen.ts";
import { launchWithPanel, THREAD, textOf, untilReads } from "./panelInWindow.ts";
import { reportedCodes } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { pressControl } from "./threadInWindow.ts";

const PAGE = "[data-slot=schedule-page]";
const EDITOR = "[data-slot=dialog-popup]";
const PANEL = "[data-slot=task-panel]";
const DAY_MS = 86_400_000;

const launch = shareKorvane({ signIn: true }, launchWithPanel);

/**
 * Unwraps the data of the agent's answer. The type is only asserted by the caller, so a wrong one
 * shows up first in an expectation.
 */
async function control<Data>({ page }: Korvane, resource: string, action: string, params = {}): Promise<Data> {
  return ((await page.call("agentAPI.control", { resource, action, params })) as { data: Data }).data;
}

/** The first value of the first row. */
function inStore<Result>({ paths }: Korvane, { companyId }: typeof ANN, sql: string, ...values: unknown[]): Result {
  const store = createDatabase(join(paths.korvaneHome, "accounts/a1/companies", companyId, "store.sqlite"));
  // The writing statements passed in end in RETURNING, so they too have a first row to give.
  // Without a matching row the result is undefined, whatever type the caller names.
  const result = store
    .prepare(sql)
    .pluck()
    .get(...values);
  closeDatabase(store);
  return result as Result;
}

test("a task made in the chat fires by itself, its question is unread, and the answer ends the run", async () => {
  const app = await launch();
  const { page } = app;
  // The other test needs a company without tasks as well.
  await page.call("authAPI.switchCompany", { companyId: ANN_AT_BETA.companyId });
  await expectEverybodyOn(app, ANN_AT_BETA);
  await connect(app);
  // The result is dropped: the call comes before the request because the one further down looks
  // for an event that is sent in between.
  await page.heard("agentAPI.onInboxChanged");
  // The schedule is midnight on 29 February, so the task won't come due during the test unless its
  // stored time is changed.
  await page.call("agentAPI.chat.request", chatRequest("cron 0 0 29 2 * ask"));
  await expect.poll(() => control(app, "inbox", "getUnreadCount"), { timeout: 30_000 }).toEqual({ count: 1 });

  // The shortest schedule would take up to a minute, so the stored time is brought forward. Any change re-arms the timer.
  const bringForward = "UPDATE cron_task SET state = json_set(state, '$.next.at', ?) RETURNING id";
  // There is no WHERE, as this company has just the one task. The 1.5 seconds leave time for the
  // update below to reach the agent before the task is due.
  const id = inStore(app, ANN_AT_BETA, bringForward, Date.now() + 1_500);
  // Only the name is sent, so the cron expression still says 29 February and the run has to come
  // from the time written to the store.
  await control(app, "cronTask", "update", { id, name: "Due soon" });

  const questions = { scope: "unread", eventTypes: ["waiting_for_clarification"] };
  // An empty list gives undefined, which counts as not yet, so this asks again every 200 ms until
  // the question is there.
  const { id: messageId, sessionId } = await vi.waitUntil(
    async () => (await control<{ items: InboxEventRecord[] }>(app, "inbox", "list", questions)).items[0],
    { timeout: 30_000, interval: 200 },
  );
  expect(await page.heard("agentAPI.onInboxChanged")).toContainEqual(
    expect.objectContaining({ reason: "created", messageId }),
  );
  // The other is of the chat that made the task.
  expect(await control(app, "inbox", "getUnreadCount")).toEqual({ count: 2 });
  const runs = async (status: string) =>
    (await control<{ items: unknown[] }>(app, "cronTaskExecution", "list", { status })).items;
  // The array must match in length too, so exactly one run is going on. Its source tells that the
  // timer started it, and its session is the one that asked.
  expect(await runs("running")).toMatchObject([{ sessionId, triggerSource: "schedule" }]);

  // The answer has to name the question it belongs to, and that id is read from the session's
  // snapshot.
  const { waiting } = (await snapshot(app, sessionId)).detail;
  const answer = { waitingId: waiting?.waitingId, answers: [{ cardId: "period", selectedOptionIds: ["week"] }] };
  await page.call(
    "agentAPI.chat.request",
    chatRequest(null, { sessionId, requestKind: "clarification_response", ...answer }),
  );
  // One success with the same session means that the answer finished the waiting run and didn't
  // start another.
  await expect.poll(() => runs("success"), { timeout: 30_000 }).toMatchObject([{ sessionId }]);
  expect(reportedCodes(app)).toEqual([]);
}, 150_000);

test("tasks are made by hand, renamed and paused, run with the window closed, and all they did is found again", async () => {
  const app = await launch();
  const { page } = app;
  const change = (action: string, params: object) => control<{ id: string }>(app, "cronTask", action, params);
  const create = async (name: string, cron: string) =>
    (
      await change("create", {
        name,
        cron,
        requestTemplate: { input: "hello" },
        sessionPolicy: "new_session_per_run",
        modelRef: "auto",
      })
    ).id;
  // Looks the id up by the name stored at this moment, so a renamed task has to be asked for by
  // its new name. It also waits for the card, so the selector can be used at once.
  const card = async (name: string) => {
    const id = inStore<string>(app, ANN, "SELECT id FROM cron_task WHERE state ->> 'name' = ?", name);
    await page.waitFor(`article[data-task="${id}"]`);
    return `article[data-task="${id}"]`;
  };

  await openPage(page, "schedule");
  await pressControl(page, "Collect new reviews every day", PAGE);
  await page.waitFor(`${PAGE} [role=tab]`);
  // Due at 9:30 and 18:30 from Monday to Friday. The task below is due at every full hour.
  const weekdays = await create("Weekday check", "30 9,18 * * 1-5");
  const hourly = await create("Price watch", "0 * * * *");
  // Plants one run for each of the last 2000 hours, oldest first. That is a little over 83 days,
  // so the day 80 days ago, which begins at most 1944 hours back, is filled completely. RETURNING
  // 1 is there for inStore, which reads a row.
  inStore(
    app,
    ANN,
    `WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 2000)
     INSERT INTO cron_run SELECT 'run' || n, ?, 'schedule', 'success', strftime('%Y-%m-%dT%H:%M:%fZ', 'now', -n || ' hours'),
       NULL, '2026-01-01T00:00:00.000Z', NULL, NULL, NULL, NULL FROM numbers
       ORDER BY n DESC RETURNING 1`,
    hourly,
  );

  // The page has looked for the first run already.
  await page.reload();
  await openPage(page, "schedule");

  // Going back 80 days crosses two or three month borders, so the calendar has to be turned more
  // than once.
  const longAgo = new Date(Date.now() - 80 * DAY_MS);
  const titleOf = (date: Date) => date.toLocaleDateString("en", { year: "numeric", month: "long" });
  const title = titleOf(longAgo);
  await clickOn(page, "Tasks");
  await clickOn(page, "Calendar");
  await untilReads(page, `${PAGE} h2`, titleOf(new Date()));
  // Turns back one month at a time until the heading is that of the wanted month. The loop has no
  // limit of its own; the test's timeout ends it if the month is never reached.
  for (;;) {
    const shown = await textOf(page, `${PAGE} h2`);
    if (shown === title) break;
    await page.click('button[aria-label="Previous month"]');
    // Without waiting for the heading to change, the next round could read the old one, click once
    // too often and run past the month.
    await expect.poll(() => textOf(page, `${PAGE} h2`)).not.toBe(shown);
  }
  // Built from local parts, as toISOString would give the UTC day, which can be another one.
  // Months count from 0, and padding makes 5 January end in 01-05.
  const date = [longAgo.getFullYear(), longAgo.getMonth() + 1, longAgo.getDate()].map((it) => `${it}`.padStart(2, "0"));
  const dayText = () =>
    page.evaluate(
      (day: string) => document.querySelector(`time[datetime="${day}"]`)?.closest(".group")?.textContent ?? "",
      date.join("-"),
    );
  // Hourly runs make 24 in a day. Two are shown in the cell, which leaves 22 for the button.
  await expect.poll(dayText).toMatch(/Price watch.*\+22 more/);
  await page.click(`.group:has(> div > time[datetime="${date.join("-")}"]) button:last-child`);
  // A 24th entry exists only if the list holds the whole day, including the two that the cell
  // shows already.
  await page.waitFor("[data-slot=popover-content] [data-status=done]:nth-child(24)");
  await page.press("Escape");
  expect(await accessibilityFaults(page, PAGE)).toEqual([]);

  await clickOn(page, "Tasks");
  await page.click(`${await card("Weekday check")} button[aria-label="More actions"]`);
  await clickOn(page, "Edit scheduled task");
  await page.click(`${EDITOR} input`);
  // The click may put the caret anywhere in the name, and the text typed next has to follow its
  // end.
  await page.press("End");
  await page.type(" of stock");
  expect(await accessibilityFaults(page, EDITOR)).toEqual([]);
  await clickOn(page, "Separate sessions");
  await page.movePointer("[role=radiogroup] [role=img]");
  await untilShown(page, "Reuse the same session");
  // Closes what was opened from the editor, not the editor itself, since Save is clicked next.
  await page.press("Escape");
  await clickOn(page, "Save");
  await untilGone(page, "Use template");
  // Asks the agent and not the screen: the new name is stored, and the schedule and the request
  // that weren't touched are still as they were created.
  expect(await change("get", { id: weekdays })).toMatchObject({
    name: "Weekday check of stock",
    cron: "30 9,18 * * 1-5",
    status: "enabled",
    requestTemplate: { input: "hello" },
  });

  await orderFault(app, { control: "cronTask.pause", error: { code: "INTERNAL_ERROR", message: "No" } });
  await page.click(`${await card("Price watch")} [role=switch]`);
  await untilShown(page, "Failed to pause the scheduled task");
  // After the refusal the switch has to stand at on again, as the task was never paused.
  await page.waitFor(`${await card("Price watch")} [role=switch][aria-checked=true]`);

  await page.click(`${PAGE} header button[aria-label="More actions"]`);
  await clickOn(page, "Create manually");
  // Typing goes to whatever has the focus, so the name field must have it first.
  await page.waitFor(`${EDITOR} input:focus`);
  await page.type("Greeting");
  await page.click(`${EDITOR} [role=textbox][contenteditable]`);
  await page.type("hello");
  await page.click(`${EDITOR} button[aria-label^="Schedule:"]`);
  await page.click("input[aria-label='Time of day']");
  await page.press("Control+a");
  // The next minute as hours and minutes: at 14:06:30 this types 14:07, which is still ahead.
  await page.type(new Date(Date.now() + 60_000).toTimeString().slice(0, 5));
  await page.press("Escape");
  await page.press("Escape");
  await clickOn(page, "Save");
  await untilShown(page, "was created and enabled. First run: ");
  // Up to a minute is long for a test, so the stored time is brought forward. Any change re-arms the timer.
  const greeting = inStore<string>(
    app,
    ANN,
    "UPDATE cron_task SET state = json_set(state, '$.next.at', ?) WHERE state ->> 'name' = 'Greeting' RETURNING id",
    Date.now() + 2_000,
  );
  // The name is the same as before. The update is sent for its effect on the timer.
  await change("update", { id: greeting, name: "Greeting" });
  await page.close();
  // The page still answers calls after closing, which lets the test make sure that no window is
  // visible while it waits for the run.
  await expect.poll(() => page.call("desktopAPI.getWindowVisibility")).toBe(false);
  // Read from the store, as there is no window to look at. Until the run has a row the value is
  // undefined, and polling goes on.
  await expect
    .poll(() => inStore(app, ANN, "SELECT status FROM cron_run WHERE task_id = ?", greeting), { timeout: 30_000 })
    .toBe("success");

  await app.test.clickTray("Open Korvane");
  await clickOn(page, "Tasks");
  await page.click(`${await card("Greeting")} h2 button`);
  await page.waitFor(`${PANEL} [data-run=success]`);
  expect(await accessibilityFaults(page, PAGE)).toEqual([]);
  await clickOn(page, "View");
  await untilReads(page, THREAD, "hello");
  // The refused pause, once.
  expect(reportedCodes(app)).toEqual(["INTERNAL_ERROR"]);
}, 240_000);
