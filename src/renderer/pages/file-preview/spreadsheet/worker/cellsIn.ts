import { range as numbersIn } from "es-toolkit";
import type { Sheet } from "#shared/spreadsheet/readSheets.ts";
import type { SheetCellRange, SpreadsheetCell } from "../sheetMessages.ts";

/**
 * The cells of a range, empty ones too. A merged area comes first, whole and at its own corner, which can lie outside:
 * so it stays in view while its corner scrolls away.
 */
export function cellsIn(sheet: Sheet | undefined, range: SheetCellRange): SpreadsheetCell[] {
  const { rowStart, rowEnd, columnStart, columnEnd } = range;
  const cells: SpreadsheetCell[] = [];
  const covered = new Set<string>();
  const add = (row: number, column: number, rowSpan = 1, colSpan = 1) =>
    cells.push({ row, column, rowSpan, colSpan, content: sheet?.textAt(row, column) ?? "" });

  for (const area of sheet?.merges ?? []) {
    const rows = numbersBetween(Math.max(area.rowStart, rowStart), Math.min(area.rowEnd, rowEnd));
    const columns = numbersBetween(Math.max(area.columnStart, columnStart), Math.min(area.columnEnd, columnEnd));
    if (rows.length === 0 || columns.length === 0) continue;
    add(area.rowStart, area.columnStart, area.rowEnd - area.rowStart + 1, area.columnEnd - area.columnStart + 1);
    for (const row of rows) for (const column of columns) covered.add(`${row}:${column}`);
  }
  for (const row of numbersBetween(rowStart, rowEnd))
    for (const column of numbersBetween(columnStart, columnEnd)) if (!covered.has(`${row}:${column}`)) add(row, column);
  return cells;
}

function numbersBetween(first: number, last: number): number[] {
  return first > last ? [] : numbersIn(first, last + 1);
}
