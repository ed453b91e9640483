import { canBeChosen, type TreeNodeMeta, type TreeSelectIndex, type TreeValue } from "./TreeSelectIndex.ts";

export type CheckMark = boolean | "mixed";

/** The selection that these values stand for: every checked leaf and every fully covered parent, in tree order. */
export function normalizeSelection(index: TreeSelectIndex, values: Iterable<TreeValue>): TreeValue[] {
  const selection = new Set(
    index
      .metasOf(values)
      .filter(canBeChosen)
      .flatMap((meta) => meta.subtreeSelectableValues),
  );
  // In reversed depth-first order every node comes after all of its descendants.
  for (const meta of [...index.metaByValue.values()].reverse()) {
    if (!canBeChosen(meta) || meta.descendantSelectableValues.length === 0) continue;
    if (meta.descendantSelectableValues.every((value) => selection.has(value))) selection.add(meta.value);
    else selection.delete(meta.value);
  }
  return index.sort(selection);
}

export function checkMarkOf(meta: TreeNodeMeta, selection: ReadonlySet<TreeValue>): CheckMark {
  const checkedCount = meta.subtreeSelectableValues.filter((value) => selection.has(value)).length;
  if (checkedCount === 0) return false;
  return checkedCount === meta.subtreeSelectableValues.length || "mixed";
}

/** The selection after a click on the node. */
export function toggleNode(index: TreeSelectIndex, selection: readonly TreeValue[], meta: TreeNodeMeta): TreeValue[] {
  if (!canBeChosen(meta)) return [...selection];
  const next = new Set(selection);
  // A checked ancestor would bring its whole subtree back.
  for (const ancestor of meta.ancestorValues) next.delete(ancestor);
  const wasChecked = checkMarkOf(meta, next) === true;
  for (const value of meta.subtreeSelectableValues) {
    if (wasChecked) next.delete(value);
    else next.add(value);
  }
  return normalizeSelection(index, next);
}

/** The nodes that get a tag: a fully checked parent stands for its subtree. */
export function topMostNodes(index: TreeSelectIndex, selection: readonly TreeValue[]): TreeNodeMeta[] {
  const selected = new Set(selection);
  return index.metasOf(selection).filter((meta) => !meta.ancestorValues.some((ancestor) => selected.has(ancestor)));
}
