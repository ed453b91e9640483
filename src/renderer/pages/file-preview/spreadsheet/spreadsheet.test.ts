/*
 * Checks the arithmetic behind the grid and the order in which cell ranges are requested, with
 * plain objects in place of a page and a worker.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { cellAddress } from "./cellAddress.ts";
import { gridWindowOf, heightOf, rangeAround, renderedPart, scrollTopOf } from "./gridWindow.ts";
import { RangeRequests } from "./RangeRequests.ts";
import type { RangeRequest } from "./sheetMessages.ts";

// The columns chosen are those where the letters roll over. For 702 the remainder is 0 three
// times, as the rest goes 702, 26, 0, which gives AAA.
test("columns are lettered as in a spreadsheet", () => {
  expect([0, 25, 26, 701, 702].map((column) => cellAddress(5, column))).toEqual(["A6", "Z6", "AA6", "ZZ6", "AAA6"]);
});

test("one request is under way, and the newest wish waits behind it", () => {
  const sent: RangeRequest[] = [];
  const requests = new RangeRequests((request) => sent.push(request));
  const rows = (rowStart: number, rowEnd: number) => ({ rowStart, rowEnd, columnStart: 0, columnEnd: 9 });
  const want = (sheet: number, start: number) => requests.want(sheet, rows(start, start + 9), rows(start, start + 29));
  const sentRows = () => sent.map(({ sheet, range }) => [sheet, range.rowStart]);

  want(0, 0);
  // These three come while the first request is unanswered. Each replaces the one before, so rows
  // 5 and 50 are not sent, and row 90 goes out once answer 1 is accepted.
  want(0, 5);
  want(0, 50);
  want(0, 90);
  expect(sentRows()).toEqual([[0, 0]]);
  expect([requests.accept(7), requests.accept(1)]).toEqual([false, true]);
  expect(sentRows()).toEqual([
    [0, 0],
    [0, 90],
  ]);

  // Back where the shown cells suffice: the answer is dropped, and not missed later.
  want(0, 10);
  expect(requests.accept(3)).toBe(false);
  want(0, 90);
  want(1, 90);
  expect(requests.accept(4)).toBe(true);
  expect(sentRows().slice(2)).toEqual([
    [0, 90],
    [1, 90],
  ]);
});

test("a merged area larger than the window is drawn as far as the window reaches", () => {
  const sheet = { name: "Data", rows: 1000, columns: 12 };
  // 2800 / 28 puts row 100 at the top and 119 at the bottom; 24 more on either side give 76 to
  // 143. Columns 5 to 8 get two more on either side.
  const window = gridWindowOf({ scrollTop: 2800, scrollLeft: 800, clientWidth: 640, clientHeight: 560 }, sheet);
  expect(window.rendered).toEqual({ rowStart: 76, rowEnd: 143, columnStart: 3, columnEnd: 10 });
  expect(rangeAround(window, 2, sheet)).toEqual({ rowStart: 36, rowEnd: 183, columnStart: 0, columnEnd: 11 });
  const area = { row: 0, column: 0, rowSpan: 100, colSpan: 12, content: "" };
  // The area ends before row 100, so 24 rows remain from 76 on; its columns are cut at 10, the
  // window's last.
  expect(renderedPart(area, window.rendered)).toEqual({ top: 76, left: 3, rows: 24, columns: 8 });
});

test.each([1, 2])(
  "at a scale of %i every row of a sheet taller than browsers draw can be reached, and found again",
  (scale) => {
    vi.stubGlobal("devicePixelRatio", scale);
    onTestFinished(() => void vi.unstubAllGlobals());
    const sheet = { name: "Log", rows: 1_300_001, columns: 3 };
    const box = { scrollTop: heightOf(sheet) - 560, scrollLeft: 0, clientWidth: 640, clientHeight: 560 };
    expect(heightOf(sheet)).toBeLessThan(33_500_000 / scale);
    expect(gridWindowOf(box, sheet)).toMatchObject({ firstRow: 1_299_981, rendered: { rowEnd: 1_300_000 } });
    // Skipped rows are rounded to whole ones, so the way there and back may differ a little: the
    // precision of -1 allows less than five rows.
    for (const row of [0, 700_000, 1_299_000])
      expect(gridWindowOf({ ...box, scrollTop: scrollTopOf(row, box, sheet) }, sheet).firstRow - row).toBeCloseTo(
        0,
        -1,
      );
  },
);
