const ROWS = "tr, [role=row]";
export const CELLS = "td, th, [role=cell], [role=gridcell], [role=columnheader], [role=rowheader]";

/**
 * The cells of each row below an element, at their columns. Where a merged cell covers a column there is none: what stands
 * behind it would otherwise move under another heading, a refund under the price.
 */
export function cellsByRow(
  root: Element,
  isShown = (_element: Element) => true,
): Map<Element, (Element | undefined)[]> {
  const found = new Map(Array.from(root.querySelectorAll(ROWS), (row): [Element, Element[]] => [row, []]));
  for (const cell of root.querySelectorAll(CELLS)) {
    const above = cell.parentElement?.closest(`${ROWS}, ${CELLS}`);
    // A cell within a cell belongs to no row.
    if (above && isShown(cell)) found.get(above)?.push(cell);
  }
  const rows = new Map<Element, (Element | undefined)[]>();
  /** For each body of a table: how many more rows each column is covered for. */
  const covered = new Map<Element | null, number[]>();
  for (const [row, cells] of found) {
    if (cells.length === 0 && !isShown(row)) continue;
    const before = covered.get(row.parentElement) ?? [];
    const after = before.map((count) => count - 1);
    const placed: (Element | undefined)[] = [];
    let column = 0;
    for (const cell of cells) {
      while ((before[column] ?? 0) > 0) column++;
      placed[column] = cell;
      const { colSpan = 1, rowSpan = 1 } = cell as Partial<HTMLTableCellElement>;
      for (const end = column + colSpan; column < end; column++)
        after[column] = (rowSpan || Number.POSITIVE_INFINITY) - 1;
    }
    covered.set(row.parentElement, after);
    rows.set(row, Array.from(placed));
  }
  return rows;
}
