import { closestShown, parentOf } from "./shownTree.page.ts";

const ROWS = "tr, [role=row]";
export const CELLS = "td, th, [role=cell], [role=gridcell], [role=columnheader], [role=rowheader]";
const TABLES = "table, [role=table], [role=grid], [role=treegrid]";
/** As browsers have it for a table's own cells. */
const MOST_SPANNED = 1000;

/**
 * The cells of each row among those elements that a page shows, at their columns. Where a merged cell covers a column
 * there is none: what stands behind it would otherwise move under another heading, a refund under the price. What was
 * copied, below one element, is read as the editor does into which it goes: by a table's own tags.
 */
export function cellsByRow(parts: Element | Iterable<Element>): Map<Element, (Element | undefined)[]> {
  const isShown = !(parts instanceof Element);
  const found = new Map<Element, Element[]>();
  for (const part of isShown ? parts : parts.querySelectorAll(`${ROWS}, ${CELLS}`)) {
    if (part.matches(ROWS)) found.set(part, []);
    const above = part.matches(CELLS) && closestShown(parentOf(part), `${ROWS}, ${CELLS}`);
    // A cell within a cell belongs to no row.
    if (above) found.get(above)?.push(part);
  }
  const toldColumn = toldColumns(isShown ? [...found.values()].flat() : []);
  const spanOf = (cell: Element, way: "col" | "row") => {
    const { colSpan, rowSpan }: Partial<HTMLTableCellElement> = cell;
    const told = isShown ? Math.min(Number(cell.getAttribute(`aria-${way}span`) ?? 1), MOST_SPANNED) : 1;
    return (way === "col" ? colSpan : rowSpan) ?? (told >= 0 ? told : 1);
  };
  const rows = new Map<Element, (Element | undefined)[]>();
  /** For each body of a table: how many more rows each column is covered for. */
  const covered = new Map<Element | null, number[]>();
  for (const [row, cells] of found) {
    const before = covered.get(parentOf(row)) ?? [];
    const after = before.map((count) => count - 1);
    const placed: (Element | undefined)[] = [];
    let column = 0;
    for (const cell of cells) {
      while ((before[column] ?? 0) > 0) column++;
      // Columns that were moved often keep their order in the page.
      const told = toldColumn(cell);
      if (told !== undefined && !placed[told]) column = told;
      placed[column] = cell;
      const covers = (spanOf(cell, "row") || Number.POSITIVE_INFINITY) - 1;
      for (const end = column + spanOf(cell, "col"); column < end; column++) after[column] = covers;
    }
    covered.set(parentOf(row), after);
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
