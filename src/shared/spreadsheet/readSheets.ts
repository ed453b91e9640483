import type { CellObject, ParsingOptions, WorkBook, WorkSheet } from "@e965/xlsx";
import { decodeText, encodingOf } from "@korvane/protocol";
import { splitCsvRows } from "../files/parseCsvText.ts";
import { isTooLarge } from "./isTooLarge.ts";
import { nameChineseFormats, usableFormat } from "./numberFormats.ts";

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

export interface Sheet extends SpreadsheetSheetInfo {
  merges: SheetCellRange[];
  textAt(row: number, column: number): string;
}

type Format = (cell: CellObject) => string;

export async function readSheets(bytes: Uint8Array, ext: string): Promise<Sheet[]> {
  // Many shops export text or a web page under the name of a workbook. The library would take its bytes for Latin-1.
  const text = ext === "csv" || isText(bytes) ? decodeText(bytes) : undefined;
  if (text !== undefined && (ext === "csv" || !text.startsWith("<"))) return [readCsv(text)];
  const library = await import("@e965/xlsx");
  const { SheetNames, Sheets, Workbook } = readWorkbook(library, text ?? bytes);
  const dates = { date1904: Workbook?.WBProps?.date1904 };
  const format: Format = ({ t, v, z = "General" }) =>
    t === "e" ? library.utils.format_cell({ t, v }) : library.SSF.format(usableFormat(String(z)), v, dates);
  return SheetNames.map((name) => {
    const sheet = Sheets[name];
    // The library passes over a sheet that it can't read.
    if (!sheet) throw new Error(`The sheet "${name}" can't be read`);
    return readSheet(name, sheet, format);
  });
}

function readWorkbook(library: typeof import("@e965/xlsx"), source: string | Uint8Array) {
  const options: ParsingOptions = {
    dense: true,
    // A cell's text is made when it is shown, except in a web page, where "00123" is a text before it is a number.
    cellText: typeof source === "string",
    cellNF: true,
    cellHTML: false,
    // Without them, a formula that was saved without its result would be left out.
    sheetStubs: true,
  };
  if (typeof source === "string") return library.read(source, { type: "string", ...options });
  const isZip = source[0] === 0x50 && source[1] === 0x4b;
  if (!isZip) return library.read(source, { type: "array", ...options });
  if (isTooLarge(source)) throw new RangeError("A part of the workbook is longer than any text");
  const archive = library.CFB.read(source, { type: "buffer" });
  const styles = archive.FileIndex[archive.FullPaths.findIndex((path: string) => path.endsWith("/xl/styles.xml"))];
  if (styles) {
    const named = nameChineseFormats(new TextDecoder().decode(Uint8Array.from(styles.content)));
    styles.content = new TextEncoder().encode(named);
  }
  // It is exported, though the library's types don't say so.
  return (library as unknown as { parse_zip(archive: unknown, options: ParsingOptions): WorkBook }).parse_zip(
    archive,
    options,
  );
}

/** Every kind of workbook has bytes near its start that no text has. */
function isText(bytes: Uint8Array): boolean {
  return encodingOf(bytes).startsWith("utf-16") || bytes.subarray(0, 1000).every((byte) => byte >= 9);
}

function readSheet(name: string, sheet: WorkSheet, format: Format): Sheet {
  const cells = sheet["!data"] ?? [];
  const merges = (sheet["!merges"] ?? []).map(({ s, e }) => ({
    rowStart: s.r,
    rowEnd: e.r,
    columnStart: s.c,
    columnEnd: e.c,
  }));
  const hasValue = (row: number, column: number) => isFilled(cells[row]?.[column]);
  return {
    name,
    ...sizeOf(cells, hasValue, merges),
    merges,
    textAt(row, column) {
      const cell = cells[row]?.[column];
      return cell && isFilled(cell) ? textOf(cell, format) : "";
    },
  };
}

function isFilled(cell: CellObject | undefined): boolean {
  return cell?.v !== undefined || cell?.f !== undefined;
}

function textOf(cell: CellObject, format: Format): string {
  if (cell.w !== undefined) return cell.w;
  if (cell.t === "z" || cell.v === undefined) return cell.f ? `=${cell.f}` : "";
  try {
    return format(cell);
  } catch {
    // A format that nobody understands is no reason to hide the value.
    return String(cell.v);
  }
}

/** Every cell stays the text that it is in the file: an order number of 18 digits would lose some as a number. */
function readCsv(text: string): Sheet {
  const [declaration, separator] = /^sep=([,;\t|])(?:\r\n?|\n)/.exec(text) ?? ["", separatorOf(text)];
  const rows = splitCsvRows(text.slice(declaration.length), separator as ",");
  const textAt = (row: number, column: number) => rows[row]?.[column] ?? "";
  return { name: "Sheet1", ...sizeOf(rows, (row, column) => textAt(row, column) !== "", []), merges: [], textAt };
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
