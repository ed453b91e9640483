/*
 * Measures how long the inbox takes to show its first rows with 100 messages in the store and with
 * 10,000, and reports the second against the first. Messages are written straight into the
 * database, and the page itself clicks and takes the times. The small count has to come first,
 * since rows are added and never removed.
 */
import type { TestPage } from "@korvane/shell/testing";
import Database from "better-sqlite3";
import { median } from "es-toolkit";
import { measureOnStore } from "./measureOnStore.ts";

const OPENINGS = 21;

export default () =>
  measureOnStore(async (page, storePath) => {
    const few = await openingMs(page, storePath, 100);
    // m1 to m100 are there from the call before and are passed over by OR IGNORE, so this adds
    // m101 to m10000.
    const many = await openingMs(page, storePath, 10_000);
    const what = "inbox: from the click to the first page of 10,000 messages";
    return [{ what, value: many, unit: "ms", yardstick: { what: "of 100", value: few }, goal: 2 }];
  });

async function openingMs(page: TestPage, storePath: string, count: number): Promise<number> {
  // Message n is dated n minutes back, which makes m1 the newest.
  const store = new Database(storePath);
  store.exec(`WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count}),
    timed AS (SELECT n, strftime('%Y-%m-%dT%H:%M:%fZ', 'now', -n || ' minutes') AS at FROM numbers)
    INSERT OR IGNORE INTO inbox_message
    SELECT 'm' || n, 's', 'completed', 'unread', 'A task is done', 'Report ' || n, 'Sales', at, at FROM timed`);
  store.close();
  return median(await page.evaluate(timeOpenings, OPENINGS));
}

/** Runs in the page. Home takes the inbox down, so each opening loads anew. */
async function timeOpenings(count: number): Promise<number[]> {
  async function goTo(place: string, hasRows: boolean) {
    document.querySelector<HTMLElement>(`[data-nav-item=${place}]`)?.click();
    const rowHeight = () => document.querySelector<HTMLElement>("[data-slot=inbox-list] li")?.offsetHeight;
    // Waits for rows to appear or to be gone, as asked. A row without height counts as absent.
    while (Boolean(rowHeight()) !== hasRows) await new Promise((resolve) => setTimeout(resolve));
  }
  const times: number[] = [];
  for (let opening = 0; opening < count; opening++) {
    await goTo("home", false);
    await new Promise((resolve) => setTimeout(resolve, 100));
    const began = performance.now();
    await goTo("inbox", true);
    times.push(performance.now() - began);
  }
  return times;
}
