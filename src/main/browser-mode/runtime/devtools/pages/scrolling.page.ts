type Direction = 1 | -1;

/** How far the page goes on there, in screens. */
export function screensLeft(direction: Direction): number {
  const scroller = scrollerFor(direction);
  return scroller ? screensLeftIn(scroller, direction) : 0;
}

/** Whether anything has moved. Instant even where the page asks for smooth scrolling: the next snapshot measures it. */
export function scrollByScreen(direction: Direction): boolean {
  const scroller = scrollerFor(direction);
  const before = scroller?.scrollTop;
  // What stood at the edge stays in view, as with the keyboard's page keys: a bar of the page may cover that strip.
  scroller?.scrollBy({ top: direction * scroller.clientHeight * 0.875, behavior: "instant" });
  return scroller?.scrollTop !== before;
}

/** The outermost that can go on: a text field that scrolls, too, doesn't hold up the form around it. */
function scrollerFor(direction: Direction): Element | undefined {
  const scrollers = scrollersInMiddle();
  return scrollers.findLast((scroller) => screensLeftIn(scroller, direction) > 0) ?? scrollers.at(-1);
}

/** What the wheel can move in the middle of the window. Many shops keep the page still and scroll a box in it. */
function scrollersInMiddle(): Element[] {
  const { body, documentElement: root } = document;
  // The window takes over how the body scrolls, unless the root has a way of its own.
  const page = body && getComputedStyle(root).overflowY === "visible" ? body : root;
  const found: Element[] = [];
  let box = document.elementFromPoint(innerWidth / 2, innerHeight / 2);
  for (; box && box !== page; box = box.parentElement) {
    const { overflowY, position } = getComputedStyle(box);
    if (/auto|scroll/.test(overflowY) && box.scrollHeight > box.clientHeight) found.push(box);
    // A dialog stays where it is when the page behind it moves.
    if (position === "fixed" && found.length > 0) return found;
  }
  if (!/hidden|clip/.test(getComputedStyle(page).overflowY)) found.push(document.scrollingElement ?? root);
  return found;
}

function screensLeftIn({ scrollTop, scrollHeight, clientHeight }: Element, direction: Direction): number {
  const left = direction > 0 ? scrollHeight - clientHeight - scrollTop : scrollTop;
  return Math.max(0, Math.round((left / clientHeight) * 10) / 10);
}
