import { type MouseEvent, useCallback, useRef } from "react";

const DOUBLE_CLICK_MS = 500;
const SAME_PLACE_PX = 5;

/**
 * For a list's `onClickCapture`. A double click on what removes a row reaches that row alone, and not also the next one,
 * which has slid under the pointer meanwhile.
 */
export function useOneRowPerPress(): (event: MouseEvent) => void {
  const first = useRef<{ row: Element | null; x: number; y: number; at: number }>(undefined);
  return useCallback((event) => {
    const { clientX: x, clientY: y, timeStamp: at, target } = event;
    const row = target instanceof Element ? target.closest("li") : null;
    const before = first.current;
    const isSecondHalf =
      before && at - before.at < DOUBLE_CLICK_MS && Math.hypot(x - before.x, y - before.y) < SAME_PLACE_PX;
    if (isSecondHalf && row !== before.row) {
      event.preventDefault();
      event.stopPropagation();
    } else {
      first.current = { row, x, y, at };
    }
  }, []);
}
