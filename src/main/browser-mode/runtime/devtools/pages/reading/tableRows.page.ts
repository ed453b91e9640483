import { cellsByRow, ROWS } from "#shared/cellsByRow.page.ts";
import type { Cell } from "./PageText.page.ts";
import { boxOf, isEmpty, type PageReading } from "./readPage.page.ts";
import { rowsOfBoxes } from "./rowsOfBoxes.page.ts";

/** The cells of all tables, and of each row its parts. */
export function tablesOf(reading: PageReading) {
  const rows = cellsByRow(reading.spans.keys());
  const partsOf = new Map<Element, Element[]>();
  for (const row of rows.keys()) {
    const parts = partsOf.get(row) ?? partsOfRow(row, reading);
    for (const part of parts) partsOf.set(part, parts);
  }
  const isInParts = (row: Element) => (partsOf.get(row)?.length ?? 0) > 1;
  // Some parts repeat all columns, hidden, and others have only their own: where a cell lies tells its column.
  const leftOf = (cell: Element) => Math.round(boxOf(cell, reading).left);
  const inParts = [...rows].flatMap(([row, placed]) => (isInParts(row) ? placed.flatMap((cell) => cell ?? []) : []));
  const lefts = new Set(inParts.filter((cell) => !isEmpty(cell, reading)).map(leftOf));
  const columnAt = (left: number) => [...lefts].filter((other) => other < left).length;

  const cells = new Map<Element, Cell>();
  for (const [row, placed] of rows) {
    const isLayout = [...row.querySelectorAll("table")].some((it) => reading.spans.has(it));
    for (const [column, cell] of placed.entries()) {
      if (cell && isInParts(row)) cells.set(cell, { row: partsOf.get(row), column: columnAt(leftOf(cell)) });
      // A page that is laid out by a table, or a title above its columns, keeps its lines.
      else if (cell && placed.length > 1) cells.set(cell, { row, column, isLayout });
    }
  }
  for (const row of rowsOfBoxes(reading)) {
    for (const [column, cell] of row.entries()) cells.set(cell, { row, column, isLayout: true });
  }
  return { cells, partsOf };
}

/** A row may go on in tables beside its own, as with columns that stay in place. Each part touches the next one. */
export function partsOfRow(part: Element, reading: PageReading): Element[] {
  const row = part.closest(ROWS);
  // Calendars keep other months unseen behind the one on show.
  const isSeen = (it: Element) => it.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  if (!row || !isSeen(row)) return [part];
  // Measuring them takes time, and few need it.
  const topOf = (it: Element) => Math.round(boxOf(it, reading).top);
  reading.rowsByTop ??= Map.groupBy(
    [...reading.spans.keys()].filter((it) => it.matches(ROWS) && isSeen(it)),
    topOf,
  );
  const rows = new Set([row]);
  for (const one of rows) {
    for (const other of reading.rowsByTop.get(topOf(row)) ?? []) if (isOneRow(one, other, reading)) rows.add(other);
  }
  return [part, ...[...rows].slice(1)];
}

function isOneRow(one: Element, other: Element, reading: PageReading): boolean {
  if (one.contains(other) || other.contains(one)) return false;
  const [a, b] = [boxOf(one, reading), boxOf(other, reading)];
  return a.height > 0 && Math.round(a.height) === Math.round(b.height) && a.left <= b.right && b.left <= a.right;
}
