/*
 * Measures the time from clicking the navigation item to a drawn calendar, first with 5 scheduled
 * tasks and then with 100, of which 20 are hourly with 90 days of past runs. Tasks are created
 * through the app, while their runs are written straight into its database. The openings are timed
 * inside the page, with a reload after each. The smaller case is the yardstick for the larger.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { TestPage } from "@korvane/shell/testing";
import Database from "better-sqlite3";
import { median } from "es-toolkit";
import { measureOnStore } from "./measureOnStore.ts";

const OPENINGS = 5;
const TABS_ARE_STORED_MS = 4_000;
const HOURS_BACK = 24 * 90;

export default () =>
  measureOnStore(async (page, storePath) => {
    await page.resize(1440, 900);
    const few = await openingMs(page, storePath, { hourly: 1, daily: 4 });
    // Adds to the tasks of the line before: 1 + 19 hourly and 4 + 76 daily make 100. The two
    // measurements can't change places.
    const many = await openingMs(page, storePath, { hourly: 19, daily: 76 });
    const what = "scheduled tasks: from the click to the calendar of 100, 20 of them hourly, with what has run";
    return [{ what, value: many, unit: "ms", yardstick: { what: "of 5", value: few }, goal: 2 }];
  });

/** With so many tasks more, of which the hourly ones have run for 90 days. */
async function openingMs(page: TestPage, storePath: string, more: { hourly: number; daily: number }): Promise<number> {
  const create = async (cron: string) => {
    const task = { name: "Price watch", cron, requestTemplate: { input: "hello" }, modelRef: "auto" };
    const params = { ...task, sessionPolicy: "new_session_per_run" };
    const answer = await page.call("agentAPI.control", { resource: "cronTask", action: "create", params });
    return (answer as { data: { id: string } }).data.id;
  };
  for (let count = 0; count < more.daily; count++) await create("0 8 * * *");
  // Each hourly task gets 24 × 90 = 2,160 runs, one for every past hour, so 20 tasks have 43,200.
  // The task's id with the number appended keeps the run ids apart.
  for (let count = 0; count < more.hourly; count++) {
    const id = await create("0 * * * *");
    const store = new Database(storePath);
    store
      .prepare(
        `WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${HOURS_BACK})
         INSERT INTO cron_run SELECT ? || n, ?, 'schedule', 'success', strftime('%Y-%m-%dT%H:%M:%fZ', 'now', -n || ' hours'),
           NULL, '2026-01-01T00:00:00.000Z', 'All prices are as they were.', NULL, NULL, NULL
         FROM numbers ORDER BY n DESC`,
      )
      .run(id, id);
    store.close();
  }
  const times: number[] = [];
  for (let opening = 0; opening < OPENINGS; opening++) {
    times.push(await page.evaluate(timeOpening));
    await page.press("Control+w");
    // The closed tab has to be stored as closed before the reload, or the calendar could come back
    // open and the next timing would throw.
    await sleep(TABS_ARE_STORED_MS);
    // A page that has just been loaded knows no run, unless the tab comes back with it.
    await page.reload();
    await page.pointOf("[data-nav-item=scheduled-tasks]");
  }
  return median(times);
}

/** Runs in the page. */
async function timeOpening(): Promise<number> {
  const pause = (ms = 0) => new Promise((resolve) => setTimeout(resolve, ms));
  const show = (place: string) => document.querySelector<HTMLElement>(`[data-nav-item=${place}]`)?.click();
  // Lets the page settle after loading, so that this work isn't counted in the opening.
  await pause(1_500);
  if (document.querySelector("[data-slot=schedule-page]")) throw new Error("The calendar is open already");
  const began = performance.now();
  show("scheduled-tasks");
  // The Swedish format gives dates such as 2026-03-05, which sort correctly as text.
  const today = new Date().toLocaleDateString("sv");
  const isDrawn = () => {
    const weeks = [...document.querySelectorAll<HTMLElement>("[data-slot=schedule-page] [data-week]")];
    const begun = weeks.filter(({ dataset }) => `${dataset.week}` < today);
    // A week counts once its date is before today, and needs at least one finished run drawn. The
    // length is checked because every() is true for an empty list, which would end the timing
    // before any week is there.
    return begun.length > 0 && begun.every((week) => week.querySelector("[data-status=done]"));
  };
  while (!isDrawn()) await pause();
  return performance.now() - began;
}
