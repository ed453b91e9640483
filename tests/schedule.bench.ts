import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { launchApp, type TestPage } from "@korvane/shell/testing";
import Database from "better-sqlite3";
import { median } from "es-toolkit";

const OPENINGS = 5;
const HOURS_BACK = 24 * 90;

export default async function measure() {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  const services = await startLocalServices();
  const app = await launchApp(join(import.meta.dirname, "../dist/main/main.js"), { env: services.env, home });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.pointOf("[data-nav-item=scheduled-tasks]");
    await page.resize(1440, 900);
    const store = readdirSync(home, { recursive: true, encoding: "utf8" }).find((it) => it.endsWith("store.sqlite"));
    const few = await openingMs(page, join(home, store ?? ""), { hourly: 1, daily: 4 });
    const many = await openingMs(page, join(home, store ?? ""), { hourly: 19, daily: 76 });
    const yardstick = { what: "of 5", value: few };
    return [
      {
        what: "scheduled tasks: from the click to the calendar of 100 tasks, 20 of them hourly, with yesterday's runs",
        value: many,
        unit: "ms",
        yardstick,
        goal: 2,
      },
    ];
  } finally {
    await app.stop();
    await services.close();
    rmSync(home, { recursive: true });
  }
}

/** With so many tasks more, of which the hourly ones have run for 90 days. */
async function openingMs(page: TestPage, storePath: string, more: { hourly: number; daily: number }): Promise<number> {
  const create = async (cron: string) => {
    const task = { name: "Price watch", cron, requestTemplate: { input: "hello" }, modelRef: "auto" };
    const params = { ...task, sessionPolicy: "new_session_per_run" };
    const answer = await page.call("agentAPI.control", { resource: "cronTask", action: "create", params });
    return (answer as { data: { id: string } }).data.id;
  };
  for (let count = 0; count < more.daily; count++) await create("0 8 * * *");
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
    // A page that has just been loaded knows no run.
    await page.reload();
    await page.pointOf("[data-nav-item=scheduled-tasks]");
    times.push(await page.evaluate(timeOpening));
  }
  return median(times);
}

/** Runs in the page. */
async function timeOpening(): Promise<number> {
  const pause = (ms = 0) => new Promise((resolve) => setTimeout(resolve, ms));
  const show = (place: string) => document.querySelector<HTMLElement>(`[data-nav-item=${place}]`)?.click();
  show("home");
  await pause(1_500);
  const began = performance.now();
  show("scheduled-tasks");
  while (!document.querySelector("[data-slot=schedule-page] [data-status=done]")) await pause();
  return performance.now() - began;
}
