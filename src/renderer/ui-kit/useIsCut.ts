import { type RefObject, useLayoutEffect, useState } from "react";

/** Whether the element holds more than it shows: in one line, or with `maxHeight` in so many pixels of lines. */
export function useIsCut(ref: RefObject<HTMLElement | null>, text: string, maxHeight?: number): boolean {
  const [isCut, setCut] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text may be cut in a box of the same size
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return;
    const measure = () =>
      setCut(maxHeight === undefined ? element.scrollWidth > element.clientWidth : element.scrollHeight > maxHeight);
    // It also reports once at the start.
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    // Asking the fonts whether they are ready would lay out the page for every such element.
    document.fonts?.addEventListener("loadingdone", measure);
    return () => {
      observer.disconnect();
      document.fonts?.removeEventListener("loadingdone", measure);
    };
  }, [ref, text, maxHeight]);

  return isCut;
}
