/*
 * Writes sheets as CSV lines and cuts a piece out by its character offset. The lines come from a
 * generator, so rows are formatted only as they are asked for; those before the offset are
 * formatted anew for each piece.
 */
import type { Sheet } from "./readSheets.ts";

/** A piece of all cells as CSV, sheet after sheet. What follows it isn't even formatted. */
export function textOfSheets(sheets: Sheet[], offset: number, length: number) {
  let text = "";
  let isWhole = true;
  for (const line of linesOf(sheets)) {
    if (text.length > offset + length) {
      isWhole = false;
      break;
    }
    text += `${line}\n`;
  }
  return {
    sheets: sheets.map(({ name, rows, columns }) => ({ name, rows, columns })),
    content: text.slice(offset, offset + length),
    isWhole: isWhole && text.length <= offset + length,
  };
}

function* linesOf(sheets: Sheet[]): Iterable<string> {
  for (const { name, rows, columns, columnsIn, textAt, isHidden } of sheets) {
    if (sheets.length > 1) yield `## ${name}`;
    let next = 0;
    for (let row = 0; row < rows; row++) {
      const texts = Array.from({ length: Math.min(columns, columnsIn(row)) }, (_, column) => textAt(row, column));
      const filled = texts.findLastIndex((text) => text.trim()) + 1;
      if (!filled) continue;
      // Written only ahead of a filled row, so empty rows at a sheet's end leave no line.
      if (row > next) yield `(empty rows: ${row - next})`;
      yield (isHidden(row) ? "(hidden) " : "") + texts.slice(0, filled).map(quoted).join(",");
      next = row + 1;
    }
  }
}

const quoted = (text: string) => (/[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
