import type { CellObject, ParsingOptions, WorkBook, WorkSheet } from "@e965/xlsx";
import { decodeAs, decodeText, encodingOf } from "@korvane/protocol";
import { memoize } from "es-toolkit";
import { splitCsvRows } from "../files/parseCsvText.ts";
import { unpackZip } from "../files/unpackZip.ts";
import { hasPart, UnreadableFileError } from "../files/unreadable.ts";
import { formatNumber, nameChineseFormats } from "./numberFormats.ts";
import { readWebTables } from "./readWebTables.ts";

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
  /** As the cell shows it. */
  textAt(row: number, column: number): string;
  /** Up to the row's last cell, which may show nothing. */
  columnsIn(row: number): number;
  /** By a filter, say, or with its whole sheet. */
  isHidden(row: number): boolean;
}

type Format = (cell: CellObject) => string;

const OPTIONS: ParsingOptions = {
  dense: true,
  cellNF: true,
  cellHTML: false,
  // Without them, a formula that was saved without its result would be left out.
  sheetStubs: true,
};
/** Of a web page, or of a workbook that is written as XML. */
const TABLE_START = /^\s*<(?:.*?<)?(?:\w+:)?table\b/is;

/** Goes by the bytes: many shops export text or a web page under the name of a workbook, and the other way round. */
export async function readSheets(bytes: Uint8Array<ArrayBuffer>, numberText = formatNumber): Promise<Sheet[]> {
  const text = isWorkbook(bytes) ? undefined : decodeText(bytes);
  // No text has two of them in a row. A download that broke off may end in many.
  if (text?.includes("\0\0")) throw new UnreadableFileError("damaged");
  if (text !== undefined && !TABLE_START.test(text)) return [readCsv(text)];

  if (text && /<t[rdh]\b/i.test(text)) return [await readWebPage(text)];

  const library = await import("@e965/xlsx");
  const {
    SheetNames,
    Sheets,
    Workbook,
    bookType = "",
  } = text ? library.read(await plainMarkup(text), { type: "string", ...OPTIONS }) : await readWorkbook(library, bytes);
  const dates = { date1904: Workbook?.WBProps?.date1904 };
  // Only these say themselves what each cell shows. The library doesn't find the formats that they give whole columns.
  const isOpenDocument = bookType.endsWith("ods");
  const format: Format = ({ t, v, z = "General", w }) => {
    const shown = isOpenDocument ? w : undefined;
    const formatWith = (code: string, value: unknown) => library.SSF.format(code, value, dates);
    // The library's format for a time without one, which can be longer than a day there.
    const code = isOpenDocument && z === "HH:MM:SS" ? "[h]:mm:ss" : String(z);
    if (typeof v === "number" && t !== "e") return numberText(formatWith, code, v, shown);
    return shown ?? (t === "e" ? library.utils.format_cell({ t, v }) : formatWith(String(z), v));
  };
  return SheetNames.map((name, index) => {
    const sheet = Sheets[name];
    // The library passes over a sheet that it can't read.
    if (!sheet) throw new Error(`The sheet "${name}" can't be read`);
    const read = readSheet(name, sheet, format, awaitsResults(Workbook));
    return Workbook?.Sheets?.[index]?.Hidden ? { ...read, isHidden: () => true } : read;
  });
}

/** Scripts can't calculate. What they write asks whoever opens it to do so, and has 0 for each result until then. */
function awaitsResults(workbook: WorkBook["Workbook"]): boolean {
  // It is there, though the library's types don't say so.
  const { CalcPr } = { ...workbook } as { CalcPr?: { fullCalcOnLoad?: string } };
  return /^(1|true)$/.test(CalcPr?.fullCalcOnLoad ?? "");
}

/** Those that would be read as markup. The library knows them by these names, but no other, and no "&#39;". */
const MARKUP_SIGNS: Record<string, string> = { "<": "&lt;", ">": "&gt;", "&": "&amp;", '"': "&quot;" };

/** Of a workbook that is written as XML. */
async function plainMarkup(text: string): Promise<string> {
  const { parseFragment } = await import("parse5");
  const signOf = memoize((name: string) => {
    const [node] = parseFragment(name).childNodes;
    const sign = node && "value" in node ? node.value : name;
    // A line end has a number to be kept.
    return MARKUP_SIGNS[sign] ?? (sign === "\n" ? name : sign);
  });
  return text.replace(/&#?\w+;/g, signOf).trimStart();
}

async function readWebPage(text: string): Promise<Sheet> {
  const cells = await readWebTables(text);
  const rows: string[][] = [];
  for (const { row, column, text } of cells) {
    rows[row] ??= [];
    rows[row][column] = text;
  }
  const merged = cells.filter(({ rowSpan, colSpan }) => rowSpan > 1 || colSpan > 1);
  const merges = merged.map(({ row, column, rowSpan, colSpan }) => ({
    rowStart: row,
    rowEnd: row + rowSpan - 1,
    columnStart: column,
    columnEnd: column + colSpan - 1,
  }));
  return sheetOfTexts(rows, merges);
}

/** By how the file begins: as a zip archive, or as one of the older kinds. */
function isWorkbook([first, second = 0, third = 0]: Uint8Array): boolean {
  if (first === 0x50) return second === 0x4b && third < 9;
  return first === 0xd0 ? second === 0xcf && third === 0x11 : first === 9 && second < 9;
}

async function readWorkbook(library: typeof import("@e965/xlsx"), bytes: Uint8Array<ArrayBuffer>): Promise<WorkBook> {
  // A cell's text is made when it is shown, unless the file holds it.
  if (bytes[0] !== 0x50) {
    const book = library.read(bytes, { type: "array", ...OPTIONS, cellText: false });
    return hasPart(bytes, "Workbook") ? book : withDecodedTexts(book);
  }
  const parts = await unpackZip(bytes);
  // Only with the styles does a row say that it is hidden.
  const options = { ...OPTIONS, cellText: parts.has("content.xml"), cellStyles: true };
  const styles = parts.get("xl/styles.xml");
  if (styles)
    parts.set("xl/styles.xml", new TextEncoder().encode(nameChineseFormats(new TextDecoder().decode(styles))));
  // Charts and colours aren't needed, and the library would fail at newer charts and at unusual colours.
  for (const name of parts.keys()) if (/^xl\/(?:chartsheets\/_rels|theme)\//.test(name)) parts.delete(name);
  const archive = {
    FullPaths: [...parts.keys()],
    FileIndex: Array.from(parts, ([name, content]) => ({ name, type: 2, content })),
  };
  // It is exported, though the library's types don't say so.
  return (library as unknown as { parse_zip(archive: unknown, options: ParsingOptions): WorkBook }).parse_zip(
    archive,
    options,
  );
}

/** Excel 95 and older write the system's encoding, whose bytes the library takes for characters. */
function withDecodedTexts(book: WorkBook): WorkBook {
  const cells = Object.values(book.Sheets).flatMap((sheet) => sheet["!data"]?.flat() ?? []);
  const texts = cells.filter((cell) => typeof cell?.v === "string");
  const all = [...book.SheetNames, ...texts.map(({ v }) => v)].join("\n");
  // These can't be bytes.
  if (/[\u0100-\uFFFF]/.test(all)) return book;
  const bytesOf = (text: unknown) => Uint8Array.from(String(text), (character) => character.charCodeAt(0));
  const encoding = encodingOf(bytesOf(all));
  const decoded = (text: unknown) => decodeAs(encoding, bytesOf(text));
  for (const cell of texts) cell.v = decoded(cell.v);
  const Sheets = Object.fromEntries(Object.entries(book.Sheets).map(([name, sheet]) => [decoded(name), sheet]));
  return { ...book, SheetNames: book.SheetNames.map(decoded), Sheets };
}

function readSheet(name: string, sheet: WorkSheet, format: Format, awaitsResults: boolean): Sheet {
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
      if (!cell || !isFilled(cell)) return "";
      return textOf(awaitsResults && cell.f && cell.v === 0 ? { ...cell, v: undefined } : cell, format);
    },
    columnsIn: (row) => cells[row]?.length ?? 0,
    isHidden: (row) => sheet["!rows"]?.[row]?.hidden ?? false,
  };
}

function isFilled(cell: CellObject | undefined): boolean {
  return cell?.v !== undefined || cell?.f !== undefined;
}

function textOf(cell: CellObject, format: Format): string {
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
  return sheetOfTexts(splitCsvRows(text.slice(declaration.length), separator as ","), []);
}

function sheetOfTexts(rows: string[][], merges: SheetCellRange[]): Sheet {
  // Exports write ="00123" so that office programs keep the zeros.
  const textAt = (row: number, column: number) => rows[row]?.[column]?.replace(/^="([^"]*)"$/, "$1") ?? "";
  const size = sizeOf(rows, (row, column) => textAt(row, column) !== "", merges);
  return { name: "Sheet1", ...size, merges, textAt, columnsIn: (row) => rows[row]?.length ?? 0, isHidden: () => false };
}

/**
 * The one that stands in the most lines. A price such as "9,50" stands in all but the first, a title only there. Payment
 * services end their codes with a tab, so that these stay text.
 */
function separatorOf(text: string): string {
  const lines = text
    .slice(0, 10_000)
    .replace(/"[^"]*"?/g, "")
    .replace(/\t+(?=,)/g, "")
    .split(/[\r\n]+/);
  const countOf = (separator: string) => lines.filter((line) => line.includes(separator)).length;
  return ["\t", ";", ",", "|"].reduce((best, it) => (countOf(it) > countOf(best) ? it : best));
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
