import { type RefObject, useEffect, useState } from "react";

/** The element's width in pixels. While it is hidden, and so has none, the last one stands. */
export function useObservedWidth(ref: RefObject<HTMLElement | null> | undefined): number | undefined {
  const [width, setWidth] = useState<number>();
  // Not a layout effect: the element may lie around the caller, and then gets its ref later.
  useEffect(() => {
    const element = ref?.current;
    if (!element) return setWidth(undefined);
    const measure = () => setWidth((last) => element.offsetWidth || last);
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, [ref]);
  return width;
}
