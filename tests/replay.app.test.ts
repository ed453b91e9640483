/*
 * Drives one chat session until it holds seven tool calls, and checks what the replay panel shows
 * for them while they run, when stepped through and after a restart. The messages sent build on
 * each other, so the positions read from the timeline depend on their order. The reading of all
 * calls before the restart is the standard for the one after it. At the end an exported file is
 * deleted, to see what the table still shows without it.
 */
import { readdirSync, readFileSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { sendFromComposer } from "./composerInWindow.ts";
import { CARD, launchWithPanel, THREAD, textOf, untilReads } from "./panelInWindow.ts";
import { expectLastRow, pressControl } from "./threadInWindow.ts";

const REPLAY = "[data-slot=replay]";
const RESULT = "[data-slot=replay-result]";
const TIMELINE = "[data-slot=replay-timeline]";
const FIRST_ROW = `${RESULT} [role=row][row-index="0"]`;

test("a session's calls are followed live, stepped through, and stand the same after a restart", {
  timeout: 240_000,
}, async () => {
  const app = await launchWithPanel();
  const { page } = app;
  const fileInHome = (pattern: RegExp) =>
    readdirSync(app.home, { recursive: true, encoding: "utf8" })
      .filter((path) => pattern.test(basename(path)))
      .map((path) => join(app.home, path));

  await sendFromComposer(page, "hello");
  await expectLastRow(page, /sample figures/);
  await sendFromComposer(page, "approve");
  await page.waitFor(CARD);

  // The run waits for its approval, with two calls open.
  await pressControl(page, "广告活动", THREAD);
  // A call picked in the thread reads as a number even when it is the newest. Reaching the newest
  // with the Next button reads "Real-time" instead, as checked further down.
  await untilReads(page, RESULT, "Running…");
  await untilReads(page, TIMELINE, "3 / 3");
  await pressControl(page, "Previous tool call");
  await untilReads(page, REPLAY, "Steel flasks");
  await pressControl(page, "广告活动", THREAD);
  await untilReads(page, REPLAY, "Garden hoses");
  // Goes back to the second call and stays there, so that the later "2 / 5" proves that new calls
  // don't move a reader who has stepped back.
  await pressControl(page, "Previous tool call");

  await pressControl(page, "Allow once", CARD);
  await untilReads(page, CARD, "Garden hoses");
  await pressControl(page, "Reject", CARD);
  await expectLastRow(page, /I changed 1 of 2/);
  await untilReads(page, RESULT, "Raw JSON");
  await sendFromComposer(page, "data");
  await untilReads(page, TIMELINE, "2 / 5");
  await pressControl(page, "Next tool call");
  await untilReads(page, RESULT, "工具调用已取消");
  await pressControl(page, "Next tool call");
  await untilReads(page, RESULT, "指标目录");
  await pressControl(page, "Next tool call");
  await untilReads(page, TIMELINE, "Real-time");

  const firstRows = new Set<string | null>();
  for (const number of [1, 2, 3, 4]) {
    if (number > 1) await pressControl(page, "下一页");
    await untilReads(page, RESULT, `${number} / 4 页`);
    await expect.poll(() => rowCount(page)).toBe(number < 4 ? 100 : 60);
    // The page number may change before the rows do. Waiting for a first row not seen on an
    // earlier page keeps the loop from reading old rows.
    await expect.poll(async () => firstRows.has(await textOf(page, FIRST_ROW))).toBe(false);
    firstRows.add(await textOf(page, FIRST_ROW));
  }
  expect(await accessibilityFaults(page, REPLAY)).toEqual([]);
  // Taken before the export, so that the new file can be told from this one, which is also the
  // file deleted at the end.
  const [csv = ""] = fileInHome(/^query-.*\.csv$/);
  await pressControl(page, "导出当前页");
  const exportedLines = () =>
    fileInHome(/^query-.*\.csv$/).flatMap((path) => (path === csv ? [] : readFileSync(path, "utf8").split("\n")));
  // The last page has 60 rows, and one more line makes 61. A newline at the end of the file would
  // make it 62.
  await expect.poll(exportedLines).toHaveLength(61);

  await expectLastRow(page, /thirty days/);
  await sendFromComposer(page, "agents");
  await expectLastRow(page, /1 of 2 sub-agents/);
  await untilReads(page, `${RESULT} [role=alert]`, "The model could not answer.");
  const live = await readAllCalls(page);
  expect(live[0]).toMatch(/^Search/m);

  const next = await app.restart();
  await next.page.waitFor(REPLAY);
  await next.page.resize(1525, 800);
  expect(await readAllCalls(next.page)).toEqual(live);

  rmSync(csv);
  // The reading above ended on the first call, so four steps lead to the fifth, the one with the
  // table. Without its file the table has 20 rows instead of 100, while the total still reads 360.
  for (let step = 0; step < 4; step++) await pressControl(next.page, "Next tool call");
  await untilReads(next.page, RESULT, "360 项");
  await next.page.waitFor('button[aria-label="下一页"]:enabled');
  expect(await rowCount(next.page)).toBe(20);
});

/** The grid draws only the rows in view, but says how many it has, with its header. */
function rowCount(page: TestPage): Promise<number> {
  // A count of 101 gives 100 rows. With no grid on the page the result is NaN, which equals no
  // expected count, so a poll goes on waiting.
  return page.evaluate(() => Number(document.querySelector("[aria-rowcount]")?.ariaRowCount) - 1);
}

/** What each of the seven calls reads, oldest first. Ends on the first. */
async function readAllCalls(page: TestPage): Promise<(string | null)[]> {
  // The slider needs the focus for End to reach it. Its selector is passed in because the function
  // runs in the page, where TIMELINE doesn't exist.
  await page.evaluate((slider: string) => document.querySelector<HTMLElement>(slider)?.focus(), `${TIMELINE} input`);
  await page.press("End");
  const calls: (string | null)[] = [];
  for (let number = 7; number >= 1; number--) {
    if (number < 7) await pressControl(page, "Previous tool call");
    await untilReads(page, TIMELINE, number < 7 ? `${number} / 7` : "Real-time");
    // The fifth call holds the table, whose rows may come later than the timeline's number, so
    // both the count and a drawn row are awaited before the text is read.
    if (number === 5) {
      await expect.poll(() => rowCount(page)).toBe(100);
      await page.waitFor(FIRST_ROW);
    }
    // Without the grid's cells, of which it draws as many as fit.
    calls.unshift((await textOf(page, REPLAY))?.replace(/(\/ 4 页).*(产出文件)/s, "$1 $2") ?? null);
  }
  return calls;
}
