import type { TreeNodeMeta, TreeSelectIndex, TreeValue } from "./TreeSelectIndex.ts";

export interface VisibleRow {
  meta: TreeNodeMeta;
  expanded: boolean;
  /** False for a row that shows only because it is on the way to a match. */
  found: boolean;
  /** Empty while the row is collapsed. */
  children: VisibleRow[];
}

export function isSearch(query: string): boolean {
  return query.trim() !== "";
}

/**
 * The rows that show, nested. A search keeps each matching node with all below it, and the nodes on the way to a match;
 * all of those are expanded.
 */
export function visibleRows(index: TreeSelectIndex, expansion: readonly TreeValue[], query: string): VisibleRow[] {
  const searching = isSearch(query);
  const wanted = query.toLowerCase();
  const expandedValues = new Set(expansion);

  const rowsOf = (values: readonly TreeValue[], keepAll: boolean): VisibleRow[] =>
    index.metasOf(values).flatMap((meta) => {
      const kept = keepAll || meta.node.label.toLowerCase().includes(wanted);
      const children = searching || expandedValues.has(meta.value) ? rowsOf(meta.childValues, kept) : [];
      return kept || children.length > 0 ? [{ meta, found: kept, expanded: children.length > 0, children }] : [];
    });
  return rowsOf(index.rootValues, !searching);
}

export function flattenRows(rows: readonly VisibleRow[]): VisibleRow[] {
  return rows.flatMap((row) => [row, ...flattenRows(row.children)]);
}
