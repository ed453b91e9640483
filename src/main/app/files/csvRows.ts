import { isAscii } from "node:buffer";
import type { FileHandle } from "node:fs/promises";

const CHUNK_BYTES = 256 * 1024;
const BYTE_ORDER_MARK = "\xEF\xBB\xBF";

/**
 * Calls back with the byte offset at which each row ends, leaving out rows whose cells are all empty. Gives the first
 * part of the file that isn't plain ASCII, if there is one: it tells the encoding of all rows.
 *
 * Nothing is decoded: quotes, commas and line breaks are single bytes in UTF-8 and never part of another character.
 * Once a row is known to hold something, the scan jumps from one quote or line break to the next.
 */
export async function scanCsvRows(file: FileHandle, onRowEnd: (offset: number) => void): Promise<Buffer> {
  let sample = Buffer.alloc(0);
  const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
  const row: RowState = { inQuotes: false, hasContent: false, closedAt: Number.NaN, lastCharacter: "\n" };
  for (let offset = 0; ; ) {
    const { bytesRead } = await file.read(buffer, 0, CHUNK_BYTES, offset);
    if (bytesRead === 0) {
      if (row.hasContent) onRowEnd(offset);
      return sample;
    }
    const part = buffer.subarray(0, bytesRead);
    if (sample.length === 0 && !isAscii(part)) sample = Buffer.from(part);
    const chunk = part.toString("latin1");
    const skipped = offset === 0 && chunk.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK.length : 0;
    scanChunk(chunk.slice(skipped), offset + skipped, row, onRowEnd);
    row.lastCharacter = chunk.slice(-1);
    offset += bytesRead;
  }
}

interface RowState {
  inQuotes: boolean;
  hasContent: boolean;
  /** The offset of the last closing quote. One that follows it at once is a literal quote, and quoting goes on. */
  closedAt: number;
  /** Of the chunk before. */
  lastCharacter: string;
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
      stepThroughEmptyRow(row, chunk.charAt(index), offset + index);
      continue;
    }
    if (nextQuote < index) nextQuote = find('"', index);
    if (nextLineFeed < index) nextLineFeed = find("\n", index);
    if (nextReturn < index) nextReturn = find("\r", index);
    index = row.inQuotes ? nextQuote : Math.min(nextQuote, nextLineFeed, nextReturn);
    if (index === chunk.length) return;
    if (index === nextQuote) {
      passQuote(row, offset + index, isSeparator(chunk[index - 1] ?? row.lastCharacter));
    } else {
      row.hasContent = false;
      onRowEnd(offset + index);
    }
  }
}

function stepThroughEmptyRow(row: RowState, character: string, offset: number): void {
  const isQuote = character === '"';
  row.hasContent = isQuote ? row.closedAt === offset - 1 : row.inQuotes || !isSeparator(character);
  if (isQuote) passQuote(row, offset, true);
}

/** In the middle of a cell a quote is only a character, as in: Cable 6" black. */
function passQuote(row: RowState, offset: number, startsCell: boolean): void {
  if (row.inQuotes) row.closedAt = offset;
  row.inQuotes = !row.inQuotes && (startsCell || row.closedAt === offset - 1);
}

function isSeparator(character: string): boolean {
  return character === "," || character === "\n" || character === "\r";
}
