import { type RefObject, useEffect, useState } from "react";

type BoxRef = RefObject<HTMLElement | null>;

/** The rows of the list in which the user's selection begins and ends. Out of the page they would take it along. */
export function useSelectedRows(boxRef: BoxRef): readonly number[] {
  const [rows, setRows] = useState<readonly number[]>([]);
  useEffect(() => {
    function follow(): void {
      const selection = getSelection();
      const box = boxRef.current;
      const ends = box && selection && !selection.isCollapsed ? [selection.anchorNode, selection.focusNode] : [];
      const next = ends.flatMap((end) => rowIndexOf(rowOf(end, box)) ?? []).sort((a, b) => a - b);
      setRows((last) => (last.join() === next.join() ? last : next));
    }
    document.addEventListener("selectionchange", follow);
    return () => document.removeEventListener("selectionchange", follow);
  }, [boxRef]);
  return rows;
}

/** Ctrl+A takes the list's text and nothing around it, wherever the focus is but for a text field. */
export function useSelectAll(boxRef: BoxRef, isWanted: boolean): void {
  useEffect(() => {
    if (!isWanted) return;
    function selectAll(event: KeyboardEvent): void {
      const box = boxRef.current;
      const target = event.target as HTMLElement;
      if (event.key.toLowerCase() !== "a" || !(event.ctrlKey || event.metaKey) || event.defaultPrevented || !box)
        return;
      if (target.isContentEditable || target.matches("input, textarea")) return;
      const isNested = box.parentElement?.closest("[data-preview-scroll]");
      const dialog = target.closest("[role=dialog]");
      if (!box.contains(target) && (isNested || (dialog && !dialog.contains(box)))) return;
      event.preventDefault();
      getSelection()?.setBaseAndExtent(box, 0, box, box.childNodes.length);
    }
    document.addEventListener("keydown", selectAll);
    return () => document.removeEventListener("keydown", selectAll);
  }, [boxRef, isWanted]);
}

/** Where in the list's text the selection begins and ends, though most of its rows aren't in the page. */
export function selectedPart(box: HTMLElement, rowStarts: readonly number[], length: number): [number, number] {
  const selected = getSelection()?.getRangeAt(0);
  if (!selected) return [0, 0];
  const placeOf = (node: Node, offset: number, outside: number) => {
    const row = rowOf(node, box);
    const index = rowIndexOf(row);
    if (!row || index === undefined) return outside;
    const before = document.createRange();
    before.selectNodeContents(row);
    before.setEnd(node, offset);
    return (rowStarts[index] ?? 0) + before.toString().length;
  };
  return [
    placeOf(selected.startContainer, selected.startOffset, 0),
    placeOf(selected.endContainer, selected.endOffset, length),
  ];
}

export function isAllSelected(box: HTMLElement): boolean {
  const selected = getSelection()?.getRangeAt(0);
  return selected?.startContainer === box && selected.endContainer === box;
}

/** A list may lie in a row of another. */
function rowOf(node: Node | null, box: HTMLElement | null): HTMLElement | undefined {
  let row = (node instanceof Element ? node : node?.parentElement)?.closest<HTMLElement>("[data-index]");
  while (row && row.closest("[data-preview-scroll]") !== box)
    row = row.parentElement?.closest<HTMLElement>("[data-index]");
  return row ?? undefined;
}

function rowIndexOf(row: HTMLElement | undefined): number | undefined {
  return row && Number(row.dataset.index);
}
