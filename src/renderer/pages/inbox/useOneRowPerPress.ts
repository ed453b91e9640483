import { type MouseEvent, useCallback, useEffect, useRef } from "react";

const DOUBLE_CLICK_MS = 500;
const SAME_PLACE_PX = 5;

/**
 * For a list's `onClickCapture`. A double click on what removes a row reaches that row alone, and not also
 * the next one, which has slid under the pointer meanwhile. Where an answer has to come first, that may be seconds later.
 */
export function useOneRowPerPress(): (event: MouseEvent) => void {
  const first = useRef<{ row: Element | null; x: number; y: number; at: number }>(undefined);
  const movedAt = useRef(0);
  const observer = useRef<MutationObserver>(undefined);
  useEffect(() => () => observer.current?.disconnect(), []);
  return useCallback((event) => {
    const { clientX: x, clientY: y, timeStamp: at, target, currentTarget } = event;
    observer.current ??= new MutationObserver(() => {
      // By the clock of the clicks, which on a busy machine are heard some time after they were made.
      movedAt.current = new Event("moved").timeStamp;
    });
    observer.current.observe(currentTarget, { childList: true, subtree: true });
    const row = target instanceof Element ? target.closest("li") : null;
    const before = first.current;
    const isSecondHalf =
      before &&
      at - Math.max(before.at, movedAt.current) < DOUBLE_CLICK_MS &&
      Math.hypot(x - before.x, y - before.y) < SAME_PLACE_PX;
    if (isSecondHalf && row !== before.row) {
      event.preventDefault();
      event.stopPropagation();
    } else {
      first.current = { row, x, y, at };
    }
  }, []);
}
