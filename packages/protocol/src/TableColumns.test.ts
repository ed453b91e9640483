import { expect, test } from "vitest";
import { TableColumns } from "./TableColumns.ts";

type Spans = [colSpan?: number, rowSpan?: number];

test.each<[string, Spans[][], number[][], number]>([
  ["a cell merged over two rows", [[[1, 2], [], []], [[], []], [[]]], [[0, 1, 2], [1, 2], [0]], 3],
  [
    "one over two columns and rows",
    [
      [[], [2, 2], []],
      [[], []],
    ],
    [
      [0, 1, 3],
      [0, 3],
    ],
    4,
  ],
  [
    "one down to the end",
    [
      [[], [1, 0]],
      [[], []],
      [[], []],
    ],
    [
      [0, 1],
      [0, 2],
      [0, 2],
    ],
    3,
  ],
  [
    "spans that say nothing",
    [
      [[Number.NaN, Number.NaN], [-2, -2], [0]],
      [[], []],
    ],
    [
      [0, 1, 2],
      [0, 1],
    ],
    3,
  ],
  ["more columns than anybody has", [[[1e9, 1], []], [[]]], [[0, 1000], [0]], 1001],
])("%s: what stands behind it keeps its column", (_what, rows, expected, width) => {
  const columns = new TableColumns();
  const placed = rows.map((cells) => {
    columns.startRow();
    return cells.map((spans) => columns.place(...spans));
  });
  expect([placed, columns.width]).toEqual([expected, width]);
});
