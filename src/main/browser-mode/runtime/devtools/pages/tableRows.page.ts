import { cellsByRow, ROWS } from "#shared/cellsByRow.page.ts";
import { closestShown, parentOf } from "#shared/shownTree.page.ts";
import type { Cell } from "./PageText.page.ts";
import { boxOf, isEmpty, type PageReading } from "./readPage.page.ts";
import { rowsOfBoxes } from "./rowsOfBoxes.page.ts";

/** The cells of all tables. A row may go on in other tables beside it, as with columns that stay in place. */
export function tablesOf(reading: PageReading) {
  const cells = new Map<Element, Cell>();
  /** By the first part of each row, its others, and the other way round. */
  const restOf = new Map<Element, Element[]>();
  const firstOf = new Map<Element, Element>();
  const inParts: { cell: Element; row: Element; left: number }[] = [];
  const elements = [...reading.spans.keys()];
  const layouts = new Set(elements.flatMap((it) => (it.matches("table") ? closestShown(parentOf(it), ROWS) : [])));
  for (const [row, placed] of cellsByRow(elements)) {
    const first = firstOf.get(row) ?? row;
    if (first === row) restOf.set(row, restOfRow(row, reading));
    const rest = restOf.get(first) ?? [];
    for (const other of rest) firstOf.set(other, first);
    for (const [column, cell] of placed.entries()) {
      if (cell && rest.length > 0) inParts.push({ cell, row: first, left: Math.round(boxOf(cell, reading).left) });
      // A page that is laid out by a table, or a title above its columns, keeps its lines.
      else if (cell && placed.length > 1) cells.set(cell, { row, column, isLayout: layouts.has(row) });
    }
  }
  // Some parts repeat all columns, hidden, and others have only their own.
  const lefts = new Set(inParts.flatMap(({ cell, left }) => (isEmpty(cell, reading) ? [] : left)));
  for (const { cell, row, left } of inParts) {
    cells.set(cell, { row, column: [...lefts].filter((other) => other < left).length });
  }
  for (const row of rowsOfBoxes(reading)) {
    for (const [column, cell] of row.entries()) cells.set(cell, { row, column, isLayout: true });
  }
  return { cells, restOf, firstOf };
}

/** What stands beside a part of a row in other tables, as columns do that stay in place. Each may touch only the next one. */
export function restOfRow(part: Element, reading: PageReading): Element[] {
  const own = part.closest(ROWS);
  if (!own) return [];
  // Measuring them takes time, and few need it.
  const topOf = (row: Element) => Math.round(boxOf(row, reading).top);
  reading.rowsByTop ??= Map.groupBy(
    [...reading.spans.keys()].filter((it) => it.matches(ROWS)),
    topOf,
  );
  const found = new Set([own]);
  for (const one of found) {
    for (const other of reading.rowsByTop.get(topOf(one)) ?? []) if (isOneRow(one, other, reading)) found.add(other);
  }
  return [...found].slice(1);
}

function isOneRow(one: Element, other: Element, reading: PageReading): boolean {
  if (one.contains(other) || other.contains(one)) return false;
  const [a, b] = [boxOf(one, reading), boxOf(other, reading)];
  const isAtOneHeight = Math.round(a.top) === Math.round(b.top) && Math.round(a.height) === Math.round(b.height);
  return isAtOneHeight && a.height > 0 && a.left <= b.right && b.left <= a.right;
}
