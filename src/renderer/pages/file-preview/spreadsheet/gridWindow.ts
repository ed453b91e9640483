import { clamp } from "es-toolkit";
import type { SheetCellRange, SpreadsheetCell, SpreadsheetSheetInfo } from "./sheetMessages.ts";

export const ROW_HEIGHT = 28;
export const COLUMN_WIDTH = 160;
const ROWS_AROUND = 24;
const COLUMNS_AROUND = 2;
/** Browsers draw nothing taller than 33.5 million pixels, and count those of the screen. */
const MOST_ROWS = 1_000_000;

export interface GridWindow {
  /** The cells on the page: those in view and some around them. Empty when `rowEnd` is less than `rowStart`. */
  rendered: SheetCellRange;
  /** Of a sheet taller than any browser draws, so many rows before those in view have no room of their own. */
  skippedRows: number;
  /** How many fit on one screen. */
  screenRows: number;
  screenColumns: number;
  /** In view at the top left. */
  firstRow: number;
  firstColumn: number;
}

interface ScrollBox {
  scrollTop: number;
  scrollLeft: number;
  clientWidth: number;
  clientHeight: number;
}

export const heightOf = ({ rows }: SpreadsheetSheetInfo) =>
  Math.min(rows, Math.floor(MOST_ROWS / (globalThis.devicePixelRatio || 1))) * ROW_HEIGHT;

/** How far to scroll for a row to be the first in view. */
export function scrollTopOf(
  row: number,
  { clientHeight }: Pick<ScrollBox, "clientHeight">,
  sheet: SpreadsheetSheetInfo,
): number {
  const way = heightOf(sheet) - clientHeight;
  return row * ROW_HEIGHT * (way / (way + (sheet.rows * ROW_HEIGHT - heightOf(sheet))));
}

export function gridWindowOf(box: ScrollBox, sheet: SpreadsheetSheetInfo): GridWindow {
  const { rows, columns } = sheet;
  const wayDown = clamp(box.scrollTop / Math.max(1, heightOf(sheet) - box.clientHeight), 0, 1);
  const skippedRows = Math.round(wayDown * (rows - heightOf(sheet) / ROW_HEIGHT));
  const firstRow = Math.floor(box.scrollTop / ROW_HEIGHT) + skippedRows;
  const firstColumn = Math.floor(box.scrollLeft / COLUMN_WIDTH);
  const lastRow = Math.ceil((box.scrollTop + box.clientHeight) / ROW_HEIGHT) - 1 + skippedRows;
  const lastColumn = Math.ceil((box.scrollLeft + box.clientWidth) / COLUMN_WIDTH) - 1;
  return {
    rendered: within(rows, columns, {
      rowStart: firstRow - ROWS_AROUND,
      rowEnd: lastRow + ROWS_AROUND,
      columnStart: firstColumn - COLUMNS_AROUND,
      columnEnd: lastColumn + COLUMNS_AROUND,
    }),
    skippedRows,
    screenRows: Math.ceil(box.clientHeight / ROW_HEIGHT),
    screenColumns: Math.ceil(box.clientWidth / COLUMN_WIDTH),
    firstRow,
    firstColumn,
  };
}

/** The rendered cells and so many screens around them. */
export function rangeAround(
  window: GridWindow,
  screens: number,
  { rows, columns }: SpreadsheetSheetInfo,
): SheetCellRange {
  const { rendered, screenRows, screenColumns } = window;
  return within(rows, columns, {
    rowStart: rendered.rowStart - screens * screenRows,
    rowEnd: rendered.rowEnd + screens * screenRows,
    columnStart: rendered.columnStart - screens * screenColumns,
    columnEnd: rendered.columnEnd + screens * screenColumns,
  });
}

/** The part of a cell that is rendered, in rows and columns; less than one of either when it lies outside. */
export function renderedPart(cell: SpreadsheetCell, { rowStart, rowEnd, columnStart, columnEnd }: SheetCellRange) {
  const top = Math.max(cell.row, rowStart);
  const left = Math.max(cell.column, columnStart);
  return {
    top,
    left,
    rows: Math.min(cell.row + cell.rowSpan, rowEnd + 1) - top,
    columns: Math.min(cell.column + cell.colSpan, columnEnd + 1) - left,
  };
}

function within(rows: number, columns: number, range: SheetCellRange): SheetCellRange {
  return {
    rowStart: Math.max(0, range.rowStart),
    rowEnd: Math.min(rows - 1, range.rowEnd),
    columnStart: Math.max(0, range.columnStart),
    columnEnd: Math.min(columns - 1, range.columnEnd),
  };
}
