import { range } from "es-toolkit";
import type { Sheet, SheetCellRange } from "#shared/spreadsheet/readSheets.ts";

/** As spreadsheet programs copy cells: a line for each row, and a tab before each further column. */
export function textIn(
  { merges, textAt }: Sheet,
  { rowStart, rowEnd, columnStart, columnEnd }: SheetCellRange,
): string {
  // An export may have one for each order.
  const beginning = Map.groupBy(merges, (area) => Math.max(area.rowStart, rowStart));
  let areas: typeof merges = [];
  const lines = range(rowStart, rowEnd + 1).map((row) => {
    areas = [...areas, ...(beginning.get(row) ?? [])].filter((area) => row <= area.rowEnd);
    const isCovered = (column: number) =>
      areas.some(
        (area) =>
          area.columnStart <= column && column <= area.columnEnd && (row > area.rowStart || column > area.columnStart),
      );
    const texts = range(columnStart, columnEnd + 1).map((column) =>
      isCovered(column) ? "" : textAt(row, column).replace(/\s+/g, " "),
    );
    return texts.join("\t");
  });
  return lines.join("\n");
}
