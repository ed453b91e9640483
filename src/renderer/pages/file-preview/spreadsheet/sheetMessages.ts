import type { UnreadableReason } from "#shared/files/unreadable.ts";
import type { SheetCellRange, SpreadsheetSheetInfo } from "#shared/spreadsheet/readSheets.ts";

export type { SheetCellRange, SpreadsheetSheetInfo };

/** Counted from 0. */
interface CellPlace {
  row: number;
  column: number;
}

export interface SpreadsheetCell extends CellPlace {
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

/** Comes with a port, to which the text goes, or `undefined` when there can't be any. */
export interface TextRequest {
  type: "text";
  sheet: number;
  range: SheetCellRange;
}

/** A new file takes the place of the last. */
export type SpreadsheetWorkerRequest = { type: "load"; url: string } | RangeRequest | TextRequest;

export type SpreadsheetWorkerResponse =
  | { type: "loaded"; sheets: SpreadsheetSheetInfo[] }
  | { type: "range"; id: number; sheet: number; cells: SpreadsheetCell[] }
  | { type: "error"; reason: UnreadableReason };
