export const ROWS = "tr, [role=row]";

/** Columns that stay in place while a table is scrolled are often a table of their own, which touches the other. */
export function isOneRow(one: Element, other: Element): boolean {
  if (one.contains(other) || other.contains(one)) return false;
  const [a, b] = [one.getBoundingClientRect(), other.getBoundingClientRect()];
  const isAtOneHeight = Math.round(a.top) === Math.round(b.top) && Math.round(a.height) === Math.round(b.height);
  return isAtOneHeight && a.height > 0 && a.left <= b.right && b.left <= a.right;
}

/** All rows of tables, by their height on the page. */
export const rowsByTop = () => Map.groupBy(document.querySelectorAll(ROWS), topOf);

/** What stands in such tables beside a part of a row. Each may touch only the next one. */
export function restsOf(part: Element, all: Map<number, Element[]>): Element[] {
  const own = part.closest(ROWS);
  const found = new Set(own ? [own] : []);
  for (const one of found) for (const other of all.get(topOf(one)) ?? []) if (isOneRow(one, other)) found.add(other);
  return [...found].slice(1);
}

const topOf = (row: Element) => Math.round(row.getBoundingClientRect().top);
