export const ROWS = "tr, [role=row]";

/** Columns that stay in place while a table is scrolled are often a table of their own, which touches the other. */
export function isOneRow(one: Element, other: Element): boolean {
  if (one.contains(other) || other.contains(one)) return false;
  const [a, b] = [one.getBoundingClientRect(), other.getBoundingClientRect()];
  const isAtOneHeight = Math.round(a.top) === Math.round(b.top) && Math.round(a.height) === Math.round(b.height);
  return isAtOneHeight && a.height > 0 && a.left <= b.right && b.left <= a.right;
}

/** What stands in such tables beside a part of a row. Each may touch only the next one. */
export function restsOf(part: Element): Element[] {
  const row = part.closest(ROWS);
  const found = new Set(row ? [row] : []);
  const all = row ? [...document.querySelectorAll(ROWS)] : [];
  for (const one of found) for (const other of all) if (isOneRow(one, other)) found.add(other);
  return [...found].slice(1);
}
