import { groupBy, range } from "es-toolkit";
import type { Sheet } from "#shared/spreadsheet/readSheets.ts";
import type { CellPlace } from "../sheetMessages.ts";

/** As spreadsheet programs copy cells: a line for each row, and a tab before each further column. */
export function textBetween({ merges, columns, textAt }: Sheet, first: CellPlace, last: CellPlace): string {
  const firstColumn = first.row === last.row ? first.column : 0;
  // An export may have one for each order.
  const beginning = groupBy(merges, ({ rowStart }) => Math.max(rowStart, first.row));
  let areas: typeof merges = [];
  const lines = range(first.row, last.row + 1).map((row) => {
    areas = [...areas, ...(beginning[row] ?? [])].filter(({ rowEnd }) => row <= rowEnd);
    const isCovered = (column: number) =>
      areas.some(
        ({ rowStart, columnStart, columnEnd }) =>
          columnStart <= column && column <= columnEnd && (row > rowStart || column > columnStart),
      );
    const texts = range(firstColumn, row === last.row ? last.column + 1 : columns).map((column) => {
      const isBefore = row === first.row && column < first.column;
      return isBefore || isCovered(column) ? "" : textAt(row, column).replace(/\s+/g, " ");
    });
    return texts.join("\t");
  });
  return lines.join("\n");
}
