import { type RefObject, useCallback, useLayoutEffect, useState } from "react";

/**
 * On which sides a frame that scrolls sideways has more than `slack` pixels out of sight. The frame calls `measure` as it
 * scrolls; `content` is whatever decides about its inner width.
 */
export function useHiddenSides(frame: RefObject<HTMLElement | null>, content: unknown, slack = 1) {
  const [left, setLeft] = useState(false);
  const [right, setRight] = useState(false);
  const measure = useCallback(() => {
    const { scrollLeft = 0, clientWidth = 0, scrollWidth = 0 } = frame.current ?? {};
    setLeft(scrollLeft > slack);
    setRight(scrollWidth - clientWidth - scrollLeft > slack);
  }, [frame, slack]);
  // What is in the frame also grows by itself, as a picture does once it has loaded.
  // biome-ignore lint/correctness/useExhaustiveDependencies: other content is other elements to watch
  useLayoutEffect(() => {
    const observer = new ResizeObserver(measure);
    for (const element of frame.current ? [frame.current, ...frame.current.children] : []) observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, [measure, frame, content]);
  return { left, right, measure };
}
