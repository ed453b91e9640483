const ACTIVATING_KEYS = ["Enter", " ", "Escape"];

/**
 * A ref for the element around a modal popup that opens without taking the focus. The focus then still lies on what the
 * popup covers, where Enter would press the covered button again, letters would go into a covered field, Tab would walk
 * the covered page and Escape would close a covered dialog. The first key takes the focus to the popup instead.
 */
export function keepKeysInDialog(viewport: HTMLElement | null): (() => void) | undefined {
  if (!viewport) return undefined;

  const redirect = (event: KeyboardEvent) => {
    const topmost = [...document.querySelectorAll<HTMLElement>("[aria-modal][data-open]")].at(-1);
    if (!topmost || !viewport.contains(topmost) || !isCoveredBy(topmost, event.target)) return;

    if (event.key !== "Escape") topmost.focus();
    const activates = ACTIVATING_KEYS.includes(event.key);
    // The window's shortcuts, such as copying, work on.
    if (!activates && (event.ctrlKey || event.metaKey)) return;
    event.stopImmediatePropagation();
    // The default of other keys now happens in the popup: Tab goes on to its first control, an arrow scrolls it.
    if (activates) event.preventDefault();
    if (event.key === "Escape") topmost.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
  };
  window.addEventListener("keydown", redirect, true);
  return () => window.removeEventListener("keydown", redirect, true);
}

/** The primitive hides from screen readers what a modal popup covers; live regions it only marks. */
function isCoveredBy(popup: HTMLElement, target: EventTarget | null): boolean {
  if (!(target instanceof Element) || popup.contains(target)) return false;
  return target === document.body || target.closest("[aria-hidden=true], body > [data-base-ui-inert]") !== null;
}
