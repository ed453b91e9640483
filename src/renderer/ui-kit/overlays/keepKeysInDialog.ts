const OPERATING_KEYS = ["Tab", "Enter", " ", "Escape"];

/**
 * A ref for the element around a modal popup that opens without taking the focus. The focus then still lies on what the
 * popup covers, where Enter would press the covered button again, Tab would walk the covered page and Escape would
 * close a covered dialog. Such a key goes to the popup instead.
 */
export function keepKeysInDialog(viewport: HTMLElement | null): (() => void) | undefined {
  if (!viewport) return undefined;

  const redirect = (event: KeyboardEvent) => {
    if (!OPERATING_KEYS.includes(event.key) || !isCovered(event.target)) return;
    const topmost = [...document.querySelectorAll<HTMLElement>("[aria-modal][data-open]")].at(-1);
    if (!topmost || !viewport.contains(topmost) || topmost === event.target) return;

    event.stopImmediatePropagation();
    // Tab goes on from the popup to its first control.
    if (event.key !== "Tab") event.preventDefault();
    if (event.key === "Escape") topmost.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
    else topmost.focus();
  };
  window.addEventListener("keydown", redirect, true);
  return () => window.removeEventListener("keydown", redirect, true);
}

/** The primitive hides from screen readers all that a modal popup covers. */
function isCovered(target: EventTarget | null): boolean {
  return target === document.body || (target instanceof Element && target.closest("[aria-hidden=true]") !== null);
}
