import { type DependencyList, type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";

export interface StickToBottom {
  /** The scrolling element. It must be there from the owner's first drawing on. */
  containerRef: RefObject<HTMLDivElement | null>;
  atBottom: boolean;
  scrollToBottom(): void;
}

const BOTTOM_THRESHOLD_PX = 80;

/** Keeps the newest content in view whenever one of `content` or a size changes, unless the user has scrolled up to read. */
export function useStickToBottom(content: DependencyList): StickToBottom {
  const containerRef = useRef<HTMLDivElement>(null);
  const [atBottom, setAtBottom] = useState(true);
  const reader = useRef({ hasScrolledUp: false, lastScrollTop: 0 }).current;

  const scrollToBottom = useCallback(() => {
    reader.hasScrolledUp = false;
    setAtBottom(true);
    const container = containerRef.current;
    if (!container) return;
    container.scrollTop = container.scrollHeight;
    reader.lastScrollTop = container.scrollTop;
  }, [reader]);

  useEffect(() => {
    const container = containerRef.current;
    if (!container) return;
    const onScroll = () => {
      const isAtEnd = isAtBottom(container);
      if (isAtEnd) reader.hasScrolledUp = false;
      else if (container.scrollTop < reader.lastScrollTop) reader.hasScrolledUp = true;
      reader.lastScrollTop = container.scrollTop;
      setAtBottom(isAtEnd);
    };
    // The wheel tells of the wish before the view has moved, and before new content could pull it back.
    const onWheel = ({ deltaY }: WheelEvent) => {
      if (deltaY >= 0) return;
      reader.lastScrollTop = container.scrollTop;
      if (container.scrollTop > 0) reader.hasScrolledUp = true;
      setAtBottom(isAtBottom(container));
    };
    // What the user unfolds opens in front of them, instead of pushing its heading out of view.
    const onClick = ({ target }: MouseEvent) => {
      if (target instanceof Element && target.closest('[aria-expanded="false"], summary')) reader.hasScrolledUp = true;
    };
    // A picture that loads, or a composer that grows, moves the end without any new content.
    const sizes = new ResizeObserver(() => (reader.hasScrolledUp ? onScroll() : scrollToBottom()));
    const watchSizes = () => {
      sizes.disconnect();
      for (const element of [container, ...container.children]) sizes.observe(element);
    };
    const children = new MutationObserver(watchSizes);
    children.observe(container, { childList: true });
    watchSizes();
    container.addEventListener("click", onClick, { capture: true });
    container.addEventListener("scroll", onScroll, { passive: true });
    container.addEventListener("wheel", onWheel, { passive: true });
    return () => {
      sizes.disconnect();
      children.disconnect();
      container.removeEventListener("click", onClick, { capture: true });
      container.removeEventListener("scroll", onScroll);
      container.removeEventListener("wheel", onWheel);
    };
  }, [reader, scrollToBottom]);

  useLayoutEffect(() => {
    const container = containerRef.current;
    const isAway = container && !isAtBottom(container);
    // A jump upwards is heard only a frame later, and this content would pull it back.
    if (isAway && container.scrollTop < reader.lastScrollTop) reader.hasScrolledUp = true;
    if (isAway && reader.hasScrolledUp) setAtBottom(false);
    else scrollToBottom();
  }, [reader, scrollToBottom, ...content]);

  // Where something above the text goes, the browser would move the view after it. That would pass for the reader's doing.
  useLayoutEffect(() => {
    if (containerRef.current) containerRef.current.style.overflowAnchor = atBottom ? "none" : "";
  }, [atBottom]);

  return { containerRef, atBottom, scrollToBottom };
}

function isAtBottom({ scrollHeight, scrollTop, clientHeight }: HTMLElement): boolean {
  return scrollHeight - scrollTop - clientHeight <= BOTTOM_THRESHOLD_PX;
}
