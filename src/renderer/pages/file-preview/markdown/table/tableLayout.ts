import { TableColumns } from "@korvane/protocol";
import { firstIndexWhere } from "../../virtual/firstIndexWhere.ts";
import { childElementsOf, type MarkdownElement } from "../markdownTree.ts";

export interface PlacedCell {
  element: MarkdownElement;
  row: number;
  column: number;
  rowSpan: number;
  colSpan: number;
}

export interface TableLayout {
  columns: number;
  /** The cells that begin in each row, from left to right. */
  rows: PlacedCell[][];
  /** Those that reach into later rows. */
  spanningCells: PlacedCell[];
}

/** Both ends belong to it. */
export interface CellWindow {
  firstRow: number;
  lastRow: number;
  firstColumn: number;
  lastColumn: number;
}

/** Places a table's cells on a grid. No span leaves its section, and a row span of 0 runs to that section's end. */
export function layoutTable(table: MarkdownElement): TableLayout {
  const layout: TableLayout = { columns: 0, rows: [], spanningCells: [] };
  for (const section of childElementsOf(table)) {
    const sourceRows = childElementsOf(section).filter(({ tagName }) => tagName === "tr");
    const sectionEnd = layout.rows.length + sourceRows.length;
    const columns = new TableColumns();
    for (const sourceRow of sourceRows) {
      const row = layout.rows.length;
      columns.startRow();
      const cells = childElementsOf(sourceRow).map((element) => {
        const colSpan = spanOf(element.properties.colSpan) || 1;
        const rowSpan = spanOf(element.properties.rowSpan);
        const column = columns.place(colSpan, rowSpan);
        return {
          element,
          row,
          column,
          rowSpan: Math.min(rowSpan || Infinity, sectionEnd - row),
          colSpan: Math.min(colSpan, columns.width - column),
        };
      });
      layout.spanningCells.push(...cells.filter(({ rowSpan }) => rowSpan > 1));
      layout.rows.push(cells);
    }
    layout.columns = Math.max(layout.columns, columns.width);
  }
  return layout;
}

function spanOf(attribute: unknown): number {
  const span = Math.trunc(Number(attribute ?? 1));
  return Number.isNaN(span) ? 1 : Math.max(0, span);
}

/** Every cell of which some part lies in the window. */
export function visibleTableCells({ rows, spanningCells }: TableLayout, window: CellWindow): PlacedCell[] {
  const { firstRow, lastRow, firstColumn, lastColumn } = window;
  const reachesWindow = (cell: PlacedCell) => cell.column + cell.colSpan > firstColumn;
  const isPastWindow = (cell: PlacedCell) => cell.column > lastColumn;
  const fromAbove = spanningCells.filter(
    (cell) => cell.row < firstRow && cell.row + cell.rowSpan > firstRow && reachesWindow(cell) && !isPastWindow(cell),
  );
  const within = rows
    .slice(firstRow, lastRow + 1)
    .flatMap((cells) => cells.slice(firstIndexWhere(cells, reachesWindow), firstIndexWhere(cells, isPastWindow)));
  return [...fromAbove, ...within];
}
