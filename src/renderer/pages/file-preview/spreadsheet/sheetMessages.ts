import type { UnreadableReason } from "../unreadable.ts";

/** Counted from 0, both ends included. */
export interface CellRange {
  rowStart: number;
  rowEnd: number;
  columnStart: number;
  columnEnd: number;
}

export interface SheetInfo {
  name: string;
  /** Up to the last row and column that hold a value or belong to a merged area. */
  rows: number;
  columns: number;
}

export interface SheetCell {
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
  range: CellRange;
}

/** A new file takes the place of the last. */
export type SpreadsheetRequest = { type: "load"; url: string; ext: string } | RangeRequest;

export type SpreadsheetResponse =
  | { type: "loaded"; sheets: SheetInfo[] }
  | { type: "range"; id: number; sheet: number; cells: SheetCell[] }
  | { type: "error"; reason: UnreadableReason };
