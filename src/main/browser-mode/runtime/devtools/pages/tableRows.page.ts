export const ROWS = "tr, [role=row]";

/** Columns that stay in place while a table is scrolled are often a table of their own, which touches the other. */
export function isOneRow(one: Element, other: Element): boolean {
  if (one.contains(other) || other.contains(one)) return false;
  const [a, b] = [one.getBoundingClientRect(), other.getBoundingClientRect()];
  const isAtOneHeight = Math.round(a.top) === Math.round(b.top) && Math.round(a.height) === Math.round(b.height);
  return isAtOneHeight && a.height > 0 && a.left <= b.right && b.left <= a.right;
}

/** What stands in such tables beside parts of rows. Each may touch only the next one. */
export function restsOf(...parts: Element[]): Element[] {
  const rows = new Set(parts.flatMap((part) => part.closest(ROWS) ?? []));
  if (rows.size === 0) return [];
  const topOf = (row: Element) => Math.round(row.getBoundingClientRect().top);
  const all = Map.groupBy(document.querySelectorAll(ROWS), topOf);
  const found = new Set(rows);
  for (const one of found) for (const other of all.get(topOf(one)) ?? []) if (isOneRow(one, other)) found.add(other);
  return [...found].filter((row) => !rows.has(row));
}
