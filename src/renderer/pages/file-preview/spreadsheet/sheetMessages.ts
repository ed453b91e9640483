import type { UnreadableReason } from "../unreadable.ts";

/** Counted from 0, both ends included. */
export interface SheetCellRange {
  rowStart: number;
  rowEnd: number;
  columnStart: number;
  columnEnd: number;
}

export interface SpreadsheetSheetInfo {
  name: string;
  /** Up to the last row and column that hold a value or belong to a merged area. */
  rows: number;
  columns: number;
}

export interface SpreadsheetCell {
  row: number;
  column: number;
  rowSpan: number;
  colSpan: number;
  /** As the file shows it. */
  content: string;
}

export interface RangeRequest {
  type: "range";
  id: number;
  /** Its place in the workbook, from 0. */
  sheet: number;
  range: SheetCellRange;
}

/** A new file takes the place of the last. */
export type SpreadsheetWorkerRequest = { type: "load"; url: string } | RangeRequest;

export type SpreadsheetWorkerResponse =
  | { type: "loaded"; sheets: SpreadsheetSheetInfo[] }
  | { type: "range"; id: number; sheet: number; cells: SpreadsheetCell[] }
  | { type: "error"; reason: UnreadableReason };
