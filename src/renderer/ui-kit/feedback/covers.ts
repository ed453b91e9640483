/** Other covers, and the toasts, which lie above them. */
const NEVER_COVERED = "[data-cover], #toast-container";

/** How many covers lie on an element that they made inert. */
const coverCounts = new WeakMap<Element, number>();

/** A ref for a cover over its parent's other children: neither keys nor screen readers reach them meanwhile. */
export function coverSiblings(cover: HTMLElement | null): (() => void) | undefined {
  return cover?.parentElement ? holdInert(cover, [cover.parentElement]) : undefined;
}

/** The same for a cover over the whole window, open dialogs and menus included. */
export function coverWindow(cover: HTMLElement | null): (() => void) | undefined {
  if (!cover) return undefined;
  const ancestors: Element[] = [];
  for (let inner: Element = cover; inner !== document.body && inner.parentElement; inner = inner.parentElement) {
    ancestors.push(inner.parentElement);
  }
  return holdInert(cover, ancestors);
}

function holdInert(cover: HTMLElement, ancestors: Element[]): () => void {
  const focused = document.activeElement;
  const covered = new Set<Element>();
  function coverNewcomers(): void {
    for (const element of ancestors.flatMap((ancestor) => [...ancestor.children])) {
      if (covered.has(element) || element.contains(cover) || element.matches(NEVER_COVERED)) continue;
      // Whoever made it inert decides when that ends.
      if (element.hasAttribute("inert") && !coverCounts.get(element)) continue;
      covered.add(element);
      countCover(element, 1);
    }
  }
  coverNewcomers();
  const observer = new MutationObserver(coverNewcomers);
  for (const ancestor of ancestors) observer.observe(ancestor, { childList: true });

  return () => {
    observer.disconnect();
    for (const element of covered) countCover(element, -1);
    // An inert element loses the focus, and the user's place with it.
    if (focused instanceof HTMLElement && document.activeElement === document.body)
      focused.focus({ preventScroll: true });
  };
}

function countCover(element: Element, change: 1 | -1): void {
  const count = (coverCounts.get(element) ?? 0) + change;
  coverCounts.set(element, count);
  element.toggleAttribute("inert", count > 0);
}
