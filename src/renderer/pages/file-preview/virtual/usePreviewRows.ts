import { useVirtualizer, type Virtualizer } from "@tanstack/react-virtual";
import { clamp, range, sumBy } from "es-toolkit";
import { useDeferredValue, useLayoutEffect, useReducer, useRef, useState } from "react";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import { type PreviewScrollPosition, usePreviewPositionCache } from "../PreviewPositionCache.ts";
import { firstIndexWhere } from "./firstIndexWhere.ts";
import { useSelectedRows, withRows } from "./listSelection.ts";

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

export const DRAWN_WHOLE = 100;

/** What is as short as most reports is drawn whole, once the part in view is there: so it is copied with its look. */
export function useDrawnAround(usual: number, isShort: boolean): number {
  return useDeferredValue(isShort ? DRAWN_WHOLE : usual, usual);
}

/** Where the reader is. */
type Place =
  /** The position follows the box. There is none before the box has moved. */
  | { step: "reading"; position?: PreviewScrollPosition }
  /** The box follows the position, until the rows before it have their heights. */
  | { step: "returning"; position: PreviewScrollPosition }
  /** The box was left at `top`. Until it moves on, the position is better than what could be read off it. */
  | { step: "returned"; position: PreviewScrollPosition; top: number };

/** A virtualizer that keeps the reader's place: between visits to the tab, and when its box changes width. */
export function usePreviewRows(options: PreviewRowsOptions) {
  const { count, sourceOffsets, estimateSize, positionKey, isItemReady } = options;
  const drawnAround = useDrawnAround(3, count <= DRAWN_WHOLE);
  const { overscan = drawnAround } = options;
  const cache = usePreviewPositionCache();
  const boxRef = useRef<HTMLDivElement>(null);
  const [, redraw] = useReducer((times: number) => times + 1, 0);
  const [place] = useState(() => ({ current: returningTo(cache?.get(positionKey)) }));
  /** What the rows were measured for. */
  const measuredWidth = useRef<number>(undefined);
  const selectedRows = useSelectedRows(boxRef);

  function placeRow(): number {
    const index = place.current.position?.index ?? 0;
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
      const wanted = place.current.step === "returning" ? [placeRow()] : [];
      return withRows(visible, [...selectedRows, ...wanted]);
    },
    onChange: save,
  });

  function positionAt(row: number, offset: number): PreviewScrollPosition {
    const position = { index: sourceOffsets?.[row] ?? row, offset, left: boxRef.current?.scrollLeft ?? 0 };
    cache?.set(positionKey, position);
    return position;
  }

  function save(): void {
    const box = boxRef.current;
    const { current } = place;
    if (!box || current.step === "returning" || box.clientWidth !== measuredWidth.current) return;
    if (current.step === "returned" && box.scrollTop === current.top && box.scrollLeft === current.position.left)
      return;
    const row = virtualizer.getVirtualItemForOffset(box.scrollTop);
    if (row) place.current = { step: "reading", position: positionAt(row.index, box.scrollTop - row.start) };
  }

  // Each round draws and measures rows, which may move the wanted one. It is over when a round changes nothing.
  useLayoutEffect(() => {
    const box = boxRef.current;
    if (!box || place.current.step !== "returning") return;
    const { position } = place.current;
    const contentHeight = (box.firstElementChild as HTMLElement).offsetHeight;
    const row = virtualizer.getVirtualItems().find(({ index }) => index === placeRow());
    if (!row || isItemReady?.(row.index) === false || Math.abs(contentHeight - virtualizer.getTotalSize()) > 1) return;
    const before = box.scrollTop;
    const wantedTop = row.start + clamp(position.offset, 0, Math.max(0, row.size - 1));
    box.scrollTop = wantedTop;
    box.scrollLeft = position.left;
    if (box.scrollTop !== before || virtualizer.isScrolling) return;
    // Until the virtualizer has heard where the box is, it draws and measures the rows of another place.
    const heardTop = Math.min(virtualizer.scrollOffset ?? 0, box.scrollHeight - box.clientHeight);
    if (Math.abs(heardTop - box.scrollTop) > 1) return;
    // More rows may come, and let the box scroll as far as that.
    if (wantedTop - box.scrollTop > 1) return;
    place.current = { step: "returned", position, top: box.scrollTop };
  });

  const followWidth = useLatest((box: HTMLElement) => {
    if (box.clientWidth === measuredWidth.current || box.clientWidth === 0) return;
    place.current = returningTo(place.current.position);
    measuredWidth.current = box.clientWidth;
    virtualizer.measure();
    // Lays the rows out by their estimates again, or an unchanged height wouldn't be noted below.
    virtualizer.getTotalSize();
    for (const row of box.querySelectorAll(":scope > * > [data-index]"))
      virtualizer.resizeItem(virtualizer.indexFromElement(row), heightOf(row));
  });
  useLayoutEffect(() => {
    const box = boxRef.current;
    if (!box) return;
    measuredWidth.current = box.clientWidth;
    const observer = new ResizeObserver(() => followWidth.current(box));
    observer.observe(box);
    return () => observer.disconnect();
  }, [followWidth]);

  function scrollToIndex(row: number): void {
    place.current = returningTo(positionAt(row, 0));
    redraw();
  }

  function yieldToReader(): void {
    if (place.current.step === "returning") place.current = { step: "reading", position: place.current.position };
  }

  return { virtualizer, boxRef, save, scrollToIndex, yieldToReader };
}

function returningTo(position: PreviewScrollPosition | undefined): Place {
  return position ? { step: "returning", position } : { step: "reading" };
}

/** Rounded up: a row that juts out by a fraction of a pixel would give its list a scrollbar. */
function heightOf(row: Element): number {
  return Math.ceil(row.getBoundingClientRect().height - 0.01);
}
