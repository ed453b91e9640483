import { TableColumns } from "@korvane/protocol";
import { closestShown, parentOf } from "./shownTree.page.ts";

export const ROWS = "tr, [role=row]";
export const CELLS = "td, th, [role=cell], [role=gridcell], [role=columnheader], [role=rowheader]";
const TABLES = "table, [role=table], [role=grid], [role=treegrid]";

/** The cells of each row among these elements, at their columns. There is none where a merged cell covers one. */
export function cellsByRow(elements: Iterable<Element>): Map<Element, (Element | undefined)[]> {
  const found = new Map<Element, Element[]>();
  for (const element of elements) {
    if (element.matches(ROWS)) found.set(element, []);
    const above = element.matches(CELLS) && closestShown(parentOf(element), `${ROWS}, ${CELLS}`);
    // A cell within a cell belongs to no row.
    if (above) found.get(above)?.push(element);
  }
  const toldColumn = toldColumns([...found.values()].flat());
  const spanOf = (cell: Element, way: "col" | "row") => {
    const { colSpan, rowSpan }: Partial<HTMLTableCellElement> = cell;
    return (way === "col" ? colSpan : rowSpan) ?? Number(cell.getAttribute(`aria-${way}span`) ?? 1);
  };
  const rows = new Map<Element, (Element | undefined)[]>();
  const sections = new Map<Element | null, TableColumns>();
  for (const [row, cells] of found) {
    const columns = sections.get(parentOf(row)) ?? new TableColumns();
    sections.set(parentOf(row), columns);
    columns.startRow();
    const placed: (Element | undefined)[] = [];
    for (const cell of cells) {
      // Columns that were moved often keep their order in the page.
      const told = toldColumn(cell);
      if (told !== undefined && !placed[told]) columns.skipTo(told);
      placed[columns.place(spanOf(cell, "col"), spanOf(cell, "row"))] = cell;
    }
    rows.set(row, Array.from(placed));
  }
  return rows;
}

/** A wide table is often drawn only in part, and says at which of its columns each cell is. Only those drawn count. */
function toldColumns(cells: Element[]): (cell: Element) => number | undefined {
  const indexOf = (cell: Element) => Number.parseInt(cell.getAttribute("aria-colindex") ?? "", 10);
  const drawn = new Map<Element | null, Set<number>>();
  for (const cell of cells) {
    if (!cell.hasAttribute("aria-colindex")) continue;
    const table = closestShown(cell, TABLES);
    drawn.set(table, (drawn.get(table) ?? new Set()).add(indexOf(cell)));
  }
  const columns = new Map(
    Array.from(drawn, ([table, indexes]) => {
      const inOrder = [...indexes].sort((one, other) => one - other);
      return [table, new Map(inOrder.map((index, column) => [index, column]))];
    }),
  );
  return (cell) => (columns.size > 0 ? columns.get(closestShown(cell, TABLES))?.get(indexOf(cell)) : undefined);
}
