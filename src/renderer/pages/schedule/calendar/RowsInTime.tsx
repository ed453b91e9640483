import { useVirtualizer } from "@tanstack/react-virtual";
import { sumBy } from "es-toolkit";
import { type ReactNode, type Ref, useCallback, useEffect, useImperativeHandle, useLayoutEffect, useRef } from "react";
import { useLatest } from "../../../ui-kit/useLatest.ts";

export interface RowInTime {
  key: string;
  height: number;
  /** It makes way for other rows, or for none. */
  isPassing?: boolean;
}

export interface RowsInTimeHandle {
  /** Puts a row at the top, or as near to it as keeps another one in view. */
  scrollTo(top: number, inView?: number): void;
}

interface RowsInTimeProps<Row extends RowInTime> {
  ref?: Ref<RowsInTimeHandle>;
  rows: readonly Row[];
  /** Where it begins. */
  first: Parameters<RowsInTimeHandle["scrollTo"]>;
  overscan: number;
  label: string;
  drawRow(row: Row): ReactNode;
  /** Told of the first and the last row in view, whenever those or the rows change. */
  onView(first: number, last: number): void;
}

/** As long as a scroll is marked by `data-scrolling` after it has ended. */
const SCROLLING_MS = 800;

/** Rows of known heights, of which only those near the view are drawn. What is read stays in place when others come in. */
export function RowsInTime<Row extends RowInTime>(props: RowsInTimeProps<Row>) {
  const { ref, rows, first, overscan, label, drawRow } = props;
  const box = useRef<HTMLDivElement>(null);
  const onView = useLatest(props.onView);
  const getItemKey = useCallback((index: number) => rows[index]?.key ?? index, [rows]);
  const startOf = (index: number) => sumBy(rows.slice(0, index), ({ height }) => height);
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => box.current,
    estimateSize: (index) => rows[index]?.height ?? 0,
    getItemKey,
    overscan,
    initialOffset: () => startOf(first[0]),
    isScrollingResetDelay: SCROLLING_MS,
  });

  /** The first row in view, and how far below the upper edge it begins. */
  const held = useRef<{ key: unknown; below: number }>(undefined);

  /** What was last asked for, and where that was, until somebody scrolls away from it. */
  const wish = useRef<{ rows: Parameters<RowsInTimeHandle["scrollTo"]>; place?: number }>(undefined);

  function scrollTo(top: number, inView = top): void {
    held.current = undefined;
    const { clientHeight = 0, scrollHeight = 0 } = box.current ?? {};
    const place = Math.max(startOf(top), startOf(inView + 1) - clientHeight);
    wish.current = { rows: [top, inView], place: Math.min(place, scrollHeight - clientHeight) };
    virtualizer.scrollToOffset(place);
  }
  const onResize = useLatest(() => {
    const { rows: wanted, place = 0 } = wish.current ?? {};
    if (!box.current?.clientHeight) return;
    if (wanted && Math.abs(place - box.current.scrollTop) < 2) scrollTo(...wanted);
    // The browser may have moved the rows, or have hidden them for a while. The virtualizer looks only at a scroll.
    box.current.dispatchEvent(new Event("scroll"));
  });
  // Right after another tab was shown, this one still shares its height with that.
  useEffect(() => {
    if (!box.current) return;
    const observer = new ResizeObserver(() => onResize.current());
    observer.observe(box.current);
    return () => observer.disconnect();
  }, [onResize]);
  useImperativeHandle(ref, () => ({ scrollTo }));
  // biome-ignore lint/correctness/useExhaustiveDependencies: only at the start
  useLayoutEffect(() => scrollTo(...first), []);

  function hold(): void {
    const top = box.current?.scrollTop ?? 0;
    const row = virtualizer.getVirtualItems().find(({ index, end }) => end > top && !rows[index]?.isPassing);
    held.current = row && { key: row.key, below: row.start - top };
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: only other rows can move it
  useLayoutEffect(() => {
    const { key, below = 0 } = held.current ?? {};
    const index = rows.findIndex((row) => row.key === key);
    if (index < 0) return;
    const top = startOf(index) - below;
    if (top !== box.current?.scrollTop) virtualizer.scrollToOffset(top);
  }, [rows]);
  useLayoutEffect(hold);

  const { startIndex = 0, endIndex = 0 } = virtualizer.range ?? {};
  const isMeasured = virtualizer.range !== null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: other rows are another view
  useLayoutEffect(() => {
    if (isMeasured) onView.current(startIndex, endIndex);
  }, [isMeasured, startIndex, endIndex, rows, onView]);

  return (
    <section
      ref={box}
      aria-label={label}
      onScroll={hold}
      data-scrolling={virtualizer.isScrolling || undefined}
      className="min-h-0 flex-1 overflow-y-auto [overflow-anchor:none] [scrollbar-gutter:stable]"
    >
      <div className="relative" style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, key, start, size }) => {
          const row = rows[index];
          return (
            row && (
              <div key={key} className="absolute inset-x-0" style={{ top: start, height: size }}>
                {drawRow(row)}
              </div>
            )
          );
        })}
      </div>
    </section>
  );
}
