/*
 * Measures how far one element reaches under another and measures again when either changes its
 * size. The measuring runs in a layout effect, so the first value is there before the browser
 * paints. A mere move, without a new size, isn't noticed.
 */
import { type RefObject, useLayoutEffect, useState } from "react";

type ElementRef = RefObject<HTMLElement | null>;

/** How many pixels of the first element's end the second one covers; 0 while not enabled. */
export function useOverlapHeight(coveredRef: ElementRef, coverRef: ElementRef, enabled: boolean): number {
  const [overlap, setOverlap] = useState(0);

  useLayoutEffect(() => {
    const [covered, cover] = [coveredRef.current, coverRef.current];
    if (!enabled || !covered || !cover) return;
    // A covered element that ends at 600 under a cover that begins at 560 gives 40; a gap between
    // them would be negative and becomes 0.
    const measure = () =>
      setOverlap(Math.max(0, covered.getBoundingClientRect().bottom - cover.getBoundingClientRect().top));
    const observer = new ResizeObserver(measure);
    observer.observe(covered);
    observer.observe(cover);
    measure();
    return () => observer.disconnect();
  }, [coveredRef, coverRef, enabled]);

  // The state keeps its last measure after disabling, so it must be masked here.
  return enabled ? overlap : 0;
}
