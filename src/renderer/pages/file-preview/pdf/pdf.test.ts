/*
 * Pins down what keeps drawing PDF pages cheap: which tile belongs to a scroll position, and how
 * the queue orders, limits and drops jobs.
 */
import { expect, test } from "vitest";
import { createPdfRenderQueue } from "./createPdfRenderQueue.ts";
import { visibleTile } from "./visibleTile.ts";

test("a tile covers what is in view, and moves by half screens", () => {
  const page = { width: 900, height: 1263 };
  const tileAt = (top: number, left = 0) => visibleTile(page, { top, left, width: 800, height: 600 });
  expect(tileAt(0)).toEqual({ top: 0, left: 0, width: 900, height: 900 });
  expect(tileAt(315)).toEqual(tileAt(0));
  // Half screens are 300 high and 400 wide. Less the margin of 16, 316 is 300 and begins the
  // second step, while 315 is still in the first.
  expect(tileAt(316, 416)).toEqual({ top: 300, left: 400, width: 500, height: 900 });
  expect(tileAt(1278)).toEqual({ top: 1200, left: 0, width: 900, height: 63 });
  // The page has just left at the top (1279 - 16 = 1263), or hasn't yet entered from below.
  expect([tileAt(1279), tileAt(-584)]).toEqual([undefined, undefined]);
});

test("two jobs run at a time, in order, and a waiting one can be taken back", async () => {
  const schedule = createPdfRenderQueue();
  const started: number[] = [];
  const finish: (() => void)[] = [];
  const takeBack = [1, 2, 3, 4, 5].map((number) =>
    schedule(() => {
      started.push(number);
      // The first job fails, and must free its place all the same.
      return new Promise((resolve, reject) => finish.push(number === 1 ? reject : resolve));
    }),
  );
  await expect.poll(() => started).toEqual([1, 2]);
  takeBack[2]?.();
  finish[0]?.();
  await expect.poll(() => started).toEqual([1, 2, 4]);
  finish[1]?.();
  await expect.poll(() => started).toEqual([1, 2, 4, 5]);
});
