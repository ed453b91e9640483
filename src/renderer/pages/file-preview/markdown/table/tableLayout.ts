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

/** As in HTML. Without it, a few bytes could ask for a billion columns. */
const MAX_COLUMN_SPAN = 1000;

/** Places a table's cells on a grid. No span leaves its section, and a row span of 0 runs to that section's end. */
export function layoutTable(table: MarkdownElement): TableLayout {
  const layout: TableLayout = { columns: 0, rows: [], spanningCells: [] };
  for (const section of childElementsOf(table)) {
    const sourceRows = childElementsOf(section).filter(({ tagName }) => tagName === "tr");
    const sectionEnd = layout.rows.length + sourceRows.length;
    let fromAbove: PlacedCell[] = [];
    for (const sourceRow of sourceRows) {
      const row = layout.rows.length;
      fromAbove = fromAbove.filter((cell) => cell.row + cell.rowSpan > row).sort((a, b) => a.column - b.column);
      let column = 0;
      const cells = childElementsOf(sourceRow).map((element) => {
        const colSpan = Math.min(spanOf(element.properties.colSpan) || 1, MAX_COLUMN_SPAN);
        const rowSpan = Math.min(spanOf(element.properties.rowSpan) || Infinity, sectionEnd - row);
        for (const above of fromAbove) {
          const end = above.column + above.colSpan;
          if (above.column < column + colSpan && end > column) column = end;
        }
        column += colSpan;
        return { element, row, column: column - colSpan, rowSpan, colSpan };
      });
      const spanning = cells.filter(({ rowSpan }) => rowSpan > 1);
      fromAbove.push(...spanning);
      layout.spanningCells.push(...spanning);
      layout.rows.push(cells);
      layout.columns = Math.max(layout.columns, column);
    }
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
