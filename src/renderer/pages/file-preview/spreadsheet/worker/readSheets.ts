import type { CellObject, WorkSheet } from "@e965/xlsx";
import { splitCsvRows } from "#shared/files/parseCsvText.ts";
import type { SheetCellRange, SpreadsheetSheetInfo } from "../sheetMessages.ts";

export interface Sheet extends SpreadsheetSheetInfo {
  merges: SheetCellRange[];
  textAt(row: number, column: number): string;
}

/** The system's own short date isn't known here, and the library's "6/2/25" can be read in two ways. */
const SHORT_DATE = "yyyy-mm-dd";

export async function readSheets(bytes: Uint8Array, ext: string): Promise<Sheet[]> {
  // Many shops export text or a web page under the name of a workbook. The library would take its bytes for Latin-1.
  const text = ext === "csv" || isText(bytes) ? decode(bytes) : undefined;
  if (text !== undefined && (ext === "csv" || !text.startsWith("<"))) return [readCsv(text)];
  const { read, utils } = await import("@e965/xlsx");
  const options = { dense: true, dateNF: SHORT_DATE, cellFormula: false, cellHTML: false };
  const { SheetNames, Sheets } = read(text ?? bytes, { type: text === undefined ? "array" : "string", ...options });
  return SheetNames.map((name) => readSheet(name, Sheets[name] ?? {}, utils.format_cell));
}

/** Every kind of workbook has bytes near its start that no text has. */
function isText(bytes: Uint8Array): boolean {
  return beginsAsUtf16(bytes) || bytes.subarray(0, 1000).every((byte) => byte >= 9);
}

function readSheet(name: string, sheet: WorkSheet, format: (cell: CellObject) => string): Sheet {
  const cells = sheet["!data"] ?? [];
  const merges = (sheet["!merges"] ?? []).map(({ s, e }) => ({
    rowStart: s.r,
    rowEnd: e.r,
    columnStart: s.c,
    columnEnd: e.c,
  }));
  const hasValue = (row: number, column: number) => cells[row]?.[column]?.v !== undefined;
  return {
    name,
    ...sizeOf(cells, hasValue, merges),
    merges,
    textAt(row, column) {
      const cell = cells[row]?.[column];
      return cell ? format({ ...cell }) : "";
    },
  };
}

/** Every cell stays the text that it is in the file: an order number of 18 digits would lose some as a number. */
function readCsv(text: string): Sheet {
  const [declaration, separator] = /^sep=([,;\t|])(?:\r\n?|\n)/.exec(text) ?? ["", separatorOf(text)];
  const rows = splitCsvRows(text.slice(declaration.length), separator as ",");
  const textAt = (row: number, column: number) => rows[row]?.[column] ?? "";
  return { name: "Sheet1", ...sizeOf(rows, (row, column) => textAt(row, column) !== "", []), merges: [], textAt };
}

/** Spreadsheet programs write GBK where the system is Chinese, and advertising reports often come as UTF-16. */
function decode(bytes: Uint8Array): string {
  if (beginsAsUtf16(bytes)) return new TextDecoder("utf-16le").decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder("gbk").decode(bytes);
  }
}

function beginsAsUtf16(bytes: Uint8Array): boolean {
  return bytes[0] === 0xff && bytes[1] === 0xfe;
}

/** Taken from the first line that has any: further down, a price such as "9,50" would mislead. */
function separatorOf(text: string): string {
  const start = text.slice(0, 10_000).replace(/"[^"]*"?/g, "");
  const [line = ""] = /.*[,;\t|].*/.exec(start) ?? [];
  const countOf = (separator: string) => line.split(separator).length;
  return [",", ";", "\t", "|"].reduce((best, it) => (countOf(it) > countOf(best) ? it : best));
}

function sizeOf(
  rows: readonly (readonly unknown[] | undefined)[],
  hasValue: (row: number, column: number) => boolean,
  merges: SheetCellRange[],
): { rows: number; columns: number } {
  const size = { rows: 0, columns: 0 };
  rows.forEach((cells = [], row) => {
    let columns = cells.length;
    while (columns > 0 && !hasValue(row, columns - 1)) columns--;
    if (columns > 0) size.rows = row + 1;
    size.columns = Math.max(size.columns, columns);
  });
  for (const { rowEnd, columnEnd } of merges) {
    size.rows = Math.max(size.rows, rowEnd + 1);
    size.columns = Math.max(size.columns, columnEnd + 1);
  }
  return size;
}
