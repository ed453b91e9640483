import { defaultRangeExtractor, useVirtualizer } from "@tanstack/react-virtual";
import { union } from "es-toolkit";
import { type ReactNode, type Ref, useEffect, useImperativeHandle, useState } from "react";
import type { SelectOption } from "./SelectOption.ts";

interface Highlight {
  /** -1 for none. */
  index: number;
  byPointer: boolean;
}

/** So that a key draws the rows anew, and not the whole select. */
export interface RowsInViewHandle {
  highlight(option: Highlight): void;
}

interface RowsInViewProps {
  ref: Ref<RowsInViewHandle>;
  options: readonly SelectOption[];
  drawRow(option: SelectOption, index: number): ReactNode;
}

const ROW_HEIGHT = 32;
/** The list's own padding, on both sides. */
const PADDING = 8;
/** Rows drawn beyond those in view, on either side. */
const SPARE_ROWS = 6;

/** The only child of a long list that scrolls. Draws the rows in view, and the highlighted one wherever it is. */
export function RowsInView({ ref, options, drawRow }: RowsInViewProps) {
  const [element, setElement] = useState<HTMLElement | null>(null);
  const [highlight, setHighlight] = useState<Highlight>({ index: -1, byPointer: false });
  useImperativeHandle(ref, () => ({ highlight: setHighlight }), []);
  const kept = options[highlight.index] ? [highlight.index] : [];
  const rows = useVirtualizer({
    count: options.length,
    getScrollElement: () => element?.parentElement ?? null,
    estimateSize: () => ROW_HEIGHT,
    rangeExtractor: (range) => union(defaultRangeExtractor(range), kept).sort((a, b) => a - b),
    overscan: SPARE_ROWS,
    scrollPaddingEnd: PADDING,
  });

  useEffect(() => {
    const { index, byPointer } = highlight;
    if (!element || index < 0 || byPointer) return;
    const { startIndex = 0, endIndex = -1 } = rows.range ?? {};
    // The primitive scrolls to a row that was drawn already.
    const wasDrawn = index >= startIndex - SPARE_ROWS && index <= endIndex + SPARE_ROWS;
    if (!wasDrawn) rows.scrollToIndex(index);
  }, [element, highlight, rows]);

  return (
    <div ref={setElement} role="none" className="relative contain-strict" style={{ height: rows.getTotalSize() }}>
      {rows.getVirtualItems().map(({ index, start }) => {
        const option = options[index];
        return (
          option && (
            <div
              key={option.value}
              ref={rows.measureElement}
              role="none"
              data-index={index}
              className="absolute inset-x-0"
              style={{ top: start }}
            >
              {drawRow(option, index)}
            </div>
          )
        );
      })}
    </div>
  );
}
