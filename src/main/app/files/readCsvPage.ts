import { type FileHandle, open } from "node:fs/promises";
import { extname } from "node:path";
import { decodeAs, encodingOf, type TextEncoding } from "@korvane/protocol";
import type { CsvCell, CsvPage } from "#shared/files/filePreview.ts";
import { csvFieldsOf, parseCsvText } from "#shared/files/parseCsvText.ts";
import { scanCsvRows } from "./csvRows.ts";
import { readBytes } from "./readBytes.ts";

const DEFAULT_PAGE_SIZE = 100;
const MAX_PAGE_SIZE = 500;
/** A quote that is never closed makes one cell of all the rest of the file. */
const MAX_PAGE_BYTES = 8 * 1024 * 1024;

/** One page of a CSV file of any size; the last page when the asked one lies beyond it. */
export async function readCsvPage(path: string, asked: { page?: unknown; pageSize?: unknown } = {}): Promise<CsvPage> {
  if (extname(path).toLowerCase() !== ".csv") throw new Error("Only CSV files can be loaded as query results");
  const askedPage = Math.max(wholeNumber(asked.page) || 1, 1);
  const pageSize = Math.min(Math.max(wholeNumber(asked.pageSize) || DEFAULT_PAGE_SIZE, 1), MAX_PAGE_SIZE);

  const file = await open(path);
  try {
    const { headerEnd, pageStart, pageEnd, totalRows, encoding } = await locatePage(file, askedPage, pageSize);
    const [header] = await readRows(file, 0, headerEnd, encoding);
    const fields = csvFieldsOf(header);
    const rows = (await readRows(file, pageStart, pageEnd, encoding)).map((cells) =>
      Object.fromEntries(fields.map((field, index) => [field, parseCsvCell(cells[index])])),
    );
    const totalPages = Math.max(Math.ceil(totalRows / pageSize), 1);
    return { fields, rows, totalRows, page: Math.min(askedPage, totalPages), pageSize, totalPages };
  } finally {
    await file.close();
  }
}

/** A number where the text is one and nothing is lost by that: long ids and codes such as "00123" stay text. */
export function parseCsvCell(text: string | undefined): CsvCell {
  if (!text) return null;
  if (/^([+-]?0\d+)?$/.test(text.trim())) return text;
  const number = Number(text);
  return Number.isSafeInteger(number) || (Number.isFinite(number) && !Number.isInteger(number)) ? number : text;
}

/** One pass counts the rows and finds the bytes of the asked page, or of the last one before it. */
async function locatePage(file: FileHandle, page: number, pageSize: number) {
  const found = { headerEnd: 0, pageStart: 0, pageEnd: 0, totalRows: 0 };
  const sample = await scanCsvRows(file, (rowEnd) => {
    if (found.headerEnd === 0) {
      found.headerEnd = found.pageStart = found.pageEnd = rowEnd;
      return;
    }
    if (found.totalRows < page * pageSize) {
      if (found.totalRows % pageSize === 0) found.pageStart = found.pageEnd;
      found.pageEnd = rowEnd;
    }
    found.totalRows++;
  });
  return { ...found, encoding: encodingOf(sample) };
}

async function readRows(file: FileHandle, start: number, end: number, encoding: TextEncoding): Promise<string[][]> {
  if (end - start > MAX_PAGE_BYTES) throw new Error("This page of the CSV file is too large to be shown");
  return parseCsvText(decodeAs(encoding, await readBytes(file, start, end - start)));
}

function wholeNumber(value: unknown): number {
  return typeof value === "number" ? Math.floor(value) : Number.NaN;
}
