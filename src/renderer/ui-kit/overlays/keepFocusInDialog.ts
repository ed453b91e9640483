const ACTIVATING_KEYS = ["Enter", " ", "Escape"];

/**
 * A ref for the element around a modal popup, which takes the focus as it opens but can lose it again: to a menu that
 * hands it back to its button, or with a button that is disabled. Enter would then press a covered button, letters would
 * go into a covered field, Tab would walk the covered page and Escape would close a covered dialog, too.
 */
export function keepFocusInDialog(viewport: HTMLElement | null): (() => void) | undefined {
  if (!viewport) return undefined;
  let lastInside: HTMLElement | undefined;

  function takeBack(): HTMLElement | undefined {
    const topmost = topmostPopup();
    if (!topmost || !viewport?.contains(topmost) || !isCoveredBy(topmost, document.activeElement)) return undefined;
    lastInside?.focus({ preventScroll: true });
    if (document.activeElement !== lastInside) topmost.focus({ preventScroll: true });
    return topmost;
  }

  const onFocusIn = ({ target }: FocusEvent) => {
    // The primitive's guards at both ends of the popup lead Tab on by themselves.
    if (!(target instanceof HTMLElement) || target.matches("[data-base-ui-focus-guard]")) return;
    if (viewport.contains(target)) lastInside = target;
    // An answer may place the focus before it closes the dialog.
    else setTimeout(takeBack);
  };
  // Nothing tells that a focus is lost. The next key finds it so.
  const onKeyDown = (event: KeyboardEvent) => {
    const topmost = takeBack();
    const activates = ACTIVATING_KEYS.includes(event.key);
    // The window's shortcuts, such as copying, work on.
    if (!topmost || (!activates && (event.ctrlKey || event.metaKey))) return;
    event.stopImmediatePropagation();
    // The default of other keys now happens in the popup: Tab goes on to its next control, an arrow scrolls it.
    if (activates) event.preventDefault();
    if (event.key === "Escape") topmost.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
  };
  window.addEventListener("focusin", onFocusIn, true);
  window.addEventListener("keydown", onKeyDown, true);
  return () => {
    window.removeEventListener("focusin", onFocusIn, true);
    window.removeEventListener("keydown", onKeyDown, true);
  };
}

export function topmostPopup(): HTMLElement | undefined {
  return [...document.querySelectorAll<HTMLElement>("[aria-modal][data-open]")].at(-1);
}

/** The primitive hides from screen readers what a modal popup covers; live regions it only marks. */
function isCoveredBy(popup: HTMLElement, focused: Element | null): boolean {
  if (!focused || popup.contains(focused)) return false;
  return focused === document.body || focused.closest("[aria-hidden=true], body > [data-base-ui-inert]") !== null;
}
