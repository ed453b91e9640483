const OPERATING_KEYS = ["Tab", "Enter", " "];

/**
 * A ref for a modal popup that opens without taking the focus. The focus then still lies on the page behind it, where
 * Enter would press the covered button again and Tab would walk the covered page. Such a key enters the popup instead.
 */
export function keepKeysInDialog(viewport: HTMLElement | null): (() => void) | undefined {
  if (!viewport) return undefined;

  const redirect = (event: KeyboardEvent) => {
    const popup = viewport.querySelector<HTMLElement>("[role=dialog][data-open]");
    if (!popup || isCovered(popup) || !OPERATING_KEYS.includes(event.key)) return;
    const focused = document.activeElement;
    if (focused && focused !== document.body && !isCovered(focused)) return;
    event.stopPropagation();
    // Tab goes on from the popup to its first control.
    if (event.key !== "Tab") event.preventDefault();
    popup.focus();
  };
  document.addEventListener("keydown", redirect, true);
  return () => document.removeEventListener("keydown", redirect, true);
}

/** The primitive hides from screen readers all that a modal popup covers. */
function isCovered(element: Element): boolean {
  return element.closest("[aria-hidden=true]") !== null;
}
