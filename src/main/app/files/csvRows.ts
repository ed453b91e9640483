import type { FileHandle } from "node:fs/promises";

const CHUNK_BYTES = 256 * 1024;

/**
 * Calls back with the byte offset at which each row ends, leaving out rows whose cells are all empty.
 *
 * Nothing is decoded: quotes, commas and line breaks are single bytes in UTF-8 and never part of another character.
 * Once a row is known to hold something, the scan jumps from one quote or line break to the next.
 */
export async function scanCsvRows(file: FileHandle, onRowEnd: (offset: number) => void): Promise<void> {
  const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
  const row: RowState = { inQuotes: false, hasContent: false, afterClosingQuote: false };
  for (let offset = 0; ; ) {
    const { bytesRead } = await file.read(buffer, 0, CHUNK_BYTES, offset);
    if (bytesRead === 0) {
      if (row.hasContent) onRowEnd(offset);
      return;
    }
    scanChunk(buffer.toString("latin1", 0, bytesRead), offset, row, onRowEnd);
    offset += bytesRead;
  }
}

interface RowState {
  inQuotes: boolean;
  hasContent: boolean;
  /** A quote that follows a closing one at once is a literal quote. */
  afterClosingQuote: boolean;
}

function scanChunk(chunk: string, offset: number, row: RowState, onRowEnd: (offset: number) => void): void {
  const find = (character: string, from: number) => {
    const index = chunk.indexOf(character, from);
    return index < 0 ? chunk.length : index;
  };
  let nextQuote = -1;
  let nextLineFeed = -1;
  let nextReturn = -1;
  for (let index = 0; index < chunk.length; index++) {
    if (!row.hasContent) {
      stepThroughEmptyRow(row, chunk.charAt(index));
      continue;
    }
    if (nextQuote < index) nextQuote = find('"', index);
    if (nextLineFeed < index) nextLineFeed = find("\n", index);
    if (nextReturn < index) nextReturn = find("\r", index);
    index = row.inQuotes ? nextQuote : Math.min(nextQuote, nextLineFeed, nextReturn);
    if (index === chunk.length) return;
    if (index === nextQuote) {
      row.inQuotes = !row.inQuotes;
    } else {
      row.hasContent = false;
      onRowEnd(offset + index);
    }
  }
}

function stepThroughEmptyRow(row: RowState, character: string): void {
  const isQuote = character === '"';
  const isSeparator = character === "," || character === "\n" || character === "\r";
  row.hasContent = isQuote ? row.afterClosingQuote : row.inQuotes || !isSeparator;
  row.afterClosingQuote = isQuote && row.inQuotes;
  if (isQuote) row.inQuotes = !row.inQuotes;
}

/** The cells of whole rows. A quote switches in and out of quoting wherever it stands; doubled inside, it is itself. */
export function parseCsvRows(text: string): string[][] {
  const rows: string[][] = [];
  let cells: string[] = [];
  let cell = "";
  for (const [token, quoted] of `${text}\n`.matchAll(/"([^"]*(?:""[^"]*)*)(?:"|(?=\n$))|[^",\r\n]+|[,\r\n]/g)) {
    if (token !== "," && token !== "\n" && token !== "\r") {
      cell += quoted?.replaceAll('""', '"') ?? token;
      continue;
    }
    cells.push(cell);
    cell = "";
    if (token === ",") continue;
    if (cells.some(Boolean)) rows.push(cells);
    cells = [];
  }
  return rows;
}
