import { defaultRangeExtractor, type Range as VisibleRows } from "@tanstack/react-virtual";
import { uniq } from "es-toolkit";
import { type RefObject, useEffect, useState } from "react";

type BoxRef = RefObject<HTMLElement | null>;

/** The rows of the list in which the user's selection begins and ends. Out of the page they would take it along. */
export function useSelectedRows(boxRef: BoxRef): readonly number[] {
  const [rows, setRows] = useState<readonly number[]>([]);
  useEffect(() => {
    function follow(): void {
      const selection = getSelection();
      const box = boxRef.current;
      // Whoever clicks, scrolls on and clicks with Shift selects from the first click on.
      const ends = box && selection ? [selection.anchorNode, selection.focusNode] : [];
      const next = ends.flatMap((end) => rowIndexOf(rowOf(end, box)) ?? []).sort((a, b) => a - b);
      setRows((last) => (last.join() === next.join() ? last : next));
    }
    document.addEventListener("selectionchange", follow);
    return () => document.removeEventListener("selectionchange", follow);
  }, [boxRef]);
  return rows;
}

/** The visible rows, and these beside them. */
export function withRows(visible: VisibleRows, others: readonly number[]): number[] {
  const rows = defaultRangeExtractor(visible);
  const kept = others.filter((row) => row < visible.count);
  return kept.length > 0 ? uniq([...rows, ...kept]).sort((a, b) => a - b) : rows;
}

/** Whether all that is selected of the list, and of those within it, is in the page. */
export function isDrawn(box: HTMLElement, selected: Range): boolean {
  const isSelected = (element: Element) => selected.intersectsNode(element);
  const lists = [box, ...box.querySelectorAll<HTMLElement>("[data-preview-scroll]")].filter(isSelected);
  const isWithin = (end: Node, list: Element) => end !== list && list.contains(end);
  return lists.every((list) => {
    const own = [...list.querySelectorAll("[data-index]")].filter((row) => rowOf(row, list) === row && isSelected(row));
    const [first = 0, last = first] = [own[0], own.at(-1)].map((row) => Number(row?.getAttribute("data-index")));
    const count = Number(list.dataset.previewScroll);
    return (
      last < count &&
      own.length === last - first + 1 &&
      (first === 0 || isWithin(selected.startContainer, list)) &&
      (last === count - 1 || isWithin(selected.endContainer, list))
    );
  });
}

/** Where in the list's text the selection begins and ends, though most of its rows aren't in the page. */
export function selectedPart(
  box: HTMLElement,
  selected: Range,
  rowStarts: readonly number[],
  length: number,
): [number, number] {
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
