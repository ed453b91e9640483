import { type RefObject, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { UiMessage } from "../../runtime/messages/UiMessage.ts";

const TURNS_AT_FIRST = 10;
const TURNS_A_STEP = 4;
/** Each costs a little at every piece of an answer. */
const TURNS_IN_A_RUN = 40;
/** How far above the view the thread is drawn, so that scrolling doesn't meet its top. */
const DRAWN_AHEAD_PX = 1500;

/**
 * Drawing an answer takes some milliseconds, and a session may have hundreds. So the thread begins at its end, and
 * older turns go in above as the reader comes near them. With a new run the view goes to the end again, and those far
 * above it are left out. `rowsRef` belongs on the element that holds the rows.
 */
export function useDrawnMessages(
  messages: readonly UiMessage[],
  isStreaming: boolean,
): {
  start: number;
  rowsRef: RefObject<HTMLDivElement | null>;
} {
  const rowsRef = useRef<HTMLDivElement>(null);
  const [firstId, setFirstId] = useState<string>();
  let start = messages.findLastIndex(({ id }) => id === firstId);
  if (start < 0) {
    start = turnsBack(messages, messages.length, TURNS_AT_FIRST);
    if (messages[start]?.id !== firstId) setFirstId(messages[start]?.id);
  }
  const [wasStreaming, setWasStreaming] = useState(isStreaming);
  if (isStreaming !== wasStreaming) {
    setWasStreaming(isStreaming);
    const kept = turnsBack(messages, messages.length, TURNS_IN_A_RUN);
    if (isStreaming && start < kept) setFirstId(messages[kept]?.id);
  }
  const nextFirstId = start > 0 ? messages[turnsBack(messages, start, TURNS_A_STEP)]?.id : undefined;

  useEffect(() => {
    const top = rowsRef.current?.firstElementChild;
    if (!nextFirstId || !top) return;
    const scroller = scrollerOf(top);
    const observer = new IntersectionObserver(
      (entries) => {
        if (!entries.at(-1)?.isIntersecting) return;
        // The browser keeps the reader's place by itself, but not at the very top.
        const before = top.getBoundingClientRect().top;
        flushSync(() => setFirstId(nextFirstId));
        if (scroller && top.isConnected) scroller.scrollTop += top.getBoundingClientRect().top - before;
      },
      { root: scroller, rootMargin: `${DRAWN_AHEAD_PX}px 0px` },
    );
    observer.observe(top);
    return () => observer.disconnect();
  }, [nextFirstId]);

  return { start, rowsRef };
}

/** The index of the message that began the `count`th turn before `end`. */
function turnsBack(messages: readonly UiMessage[], end: number, count: number): number {
  let left = count;
  for (let index = end - 1; index > 0; index--) {
    if (messages[index]?.role === "user" && --left === 0) return index;
  }
  return 0;
}

function scrollerOf({ parentElement: parent }: Element): Element | null {
  if (!parent) return null;
  return /auto|scroll/.test(getComputedStyle(parent).overflowY) ? parent : scrollerOf(parent);
}
