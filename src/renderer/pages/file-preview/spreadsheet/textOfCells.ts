import { groupBy } from "es-toolkit";
import type { SpreadsheetCell } from "./sheetMessages.ts";

/** As spreadsheet programs copy: a line for each row, and a tab before each further column. */
export function textOfCells(cells: readonly SpreadsheetCell[]): string {
  const firstColumn = Math.min(...cells.map(({ column }) => column));
  const lines = Object.values(groupBy(cells, ({ row }) => row)).map((inRow) => {
    const texts: string[] = [];
    for (const { column, content } of inRow) texts[column - firstColumn] = content.replace(/\s+/g, " ");
    return Array.from(texts, (text = "") => text).join("\t");
  });
  return lines.join("\n");
}
