import { defaultRangeExtractor, useVirtualizer, type Virtualizer } from "@tanstack/react-virtual";
import { clamp, range, sumBy } from "es-toolkit";
import { useLayoutEffect, useReducer, useRef, useState } from "react";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import { type PreviewScrollPosition, usePreviewPositionCache } from "../PreviewPositionCache.ts";
import { firstIndexWhere } from "./firstIndexWhere.ts";

export interface PreviewRowsOptions {
  count: number;
  /** Where each row begins in the source, ascending. With them a position outlives a new cut into rows. */
  sourceOffsets?: readonly number[];
  estimateSize(index: number): number;
  /** Its key in the tab's position cache. */
  positionKey: string;
  overscan?: number;
  /** Whether a row's content is final. A position in it is restored only then. */
  isItemReady?(index: number): boolean;
}

interface Place {
  position: PreviewScrollPosition | undefined;
  /** The box follows the position. Otherwise the position follows the box. */
  isRestoring: boolean;
  /** Where restoring has left the box. Until it moves on, the position is better than what could be read off it. */
  restoredTop?: number;
  /** What the rows were measured for. */
  width?: number;
}

/** A virtualizer that keeps the reader's place: between visits to the tab, and when its box changes width. */
export function usePreviewRows(options: PreviewRowsOptions) {
  const { count, sourceOffsets, estimateSize, positionKey, overscan = 3, isItemReady } = options;
  const cache = usePreviewPositionCache();
  const boxRef = useRef<HTMLDivElement>(null);
  const [, redraw] = useReducer((times: number) => times + 1, 0);
  const [place] = useState<Place>(() => {
    const position = cache?.get(positionKey);
    return { position, isRestoring: position !== undefined };
  });

  function placeRow(): number {
    const index = place.position?.index ?? 0;
    const row = sourceOffsets ? firstIndexWhere(sourceOffsets, (start) => start > index) - 1 : index;
    return Math.max(0, Math.min(row, count - 1));
  }

  const virtualizer: Virtualizer<HTMLDivElement, Element> = useVirtualizer({
    count,
    overscan,
    estimateSize,
    getScrollElement: () => boxRef.current,
    measureElement: heightOf,
    initialOffset: () => sumBy(range(placeRow()), estimateSize),
    rangeExtractor(visible) {
      const rows = defaultRangeExtractor(visible);
      return place.isRestoring ? [...new Set([...rows, placeRow()])].sort((a, b) => a - b) : rows;
    },
    onChange: save,
  });

  function keep(row: number, offset: number): void {
    place.position = { index: sourceOffsets?.[row] ?? row, offset, left: boxRef.current?.scrollLeft ?? 0 };
    cache?.set(positionKey, place.position);
  }

  function save(): void {
    const box = boxRef.current;
    if (!box || place.isRestoring || box.clientWidth !== place.width) return;
    if (box.scrollTop === place.restoredTop && box.scrollLeft === place.position?.left) return;
    place.restoredTop = undefined;
    const row = virtualizer.getVirtualItemForOffset(box.scrollTop);
    if (row) keep(row.index, box.scrollTop - row.start);
  }

  // Each round draws and measures rows, which may move the wanted one. It is over when a round changes nothing.
  useLayoutEffect(() => {
    const box = boxRef.current;
    if (!box || !place.position || !place.isRestoring) return;
    const contentHeight = (box.firstElementChild as HTMLElement).offsetHeight;
    const row = virtualizer.getVirtualItems().find(({ index }) => index === placeRow());
    if (!row || isItemReady?.(row.index) === false || Math.abs(contentHeight - virtualizer.getTotalSize()) > 1) return;
    const before = box.scrollTop;
    const wantedTop = row.start + clamp(place.position.offset, 0, Math.max(0, row.size - 1));
    box.scrollTop = wantedTop;
    box.scrollLeft = place.position.left;
    if (box.scrollTop !== before || virtualizer.isScrolling) return;
    // Until the virtualizer has heard where the box is, it draws and measures the rows of another place.
    const heardTop = Math.min(virtualizer.scrollOffset ?? 0, box.scrollHeight - box.clientHeight);
    if (Math.abs(heardTop - box.scrollTop) > 1) return;
    // More rows may come, and let the box scroll as far as that.
    if (wantedTop - box.scrollTop > 1) return;
    place.isRestoring = false;
    place.restoredTop = box.scrollTop;
  });

  const followWidth = useLatest((box: HTMLElement) => {
    if (box.clientWidth === place.width || box.clientWidth === 0) return;
    place.isRestoring = place.position !== undefined;
    place.width = box.clientWidth;
    virtualizer.measure();
    // Lays the rows out by their estimates again, or an unchanged height wouldn't be noted below.
    virtualizer.getTotalSize();
    for (const row of box.querySelectorAll(":scope > * > [data-index]"))
      virtualizer.resizeItem(virtualizer.indexFromElement(row), heightOf(row));
  });
  useLayoutEffect(() => {
    const box = boxRef.current;
    if (!box) return;
    place.width = box.clientWidth;
    const observer = new ResizeObserver(() => followWidth.current(box));
    observer.observe(box);
    return () => observer.disconnect();
  }, [place, followWidth]);

  function scrollToIndex(row: number): void {
    keep(row, 0);
    place.isRestoring = true;
    redraw();
  }

  function yieldToReader(): void {
    place.isRestoring = false;
  }

  return { virtualizer, boxRef, save, scrollToIndex, yieldToReader };
}

/** Rounded up: a row that juts out by a fraction of a pixel would give its list a scrollbar. */
function heightOf(row: Element): number {
  return Math.ceil(row.getBoundingClientRect().height - 0.01);
}
