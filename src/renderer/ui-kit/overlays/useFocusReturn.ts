import { useEffect } from "react";

const KEPT_PLACES = 20;

/** What has had the focus, the latest last. */
let places: WeakRef<HTMLElement>[] = [];

/** For the page's root: from now on `useFocusReturn` knows where the focus was. Returns the function that ends it. */
export function followFocus(): () => void {
  const note = ({ target }: Pick<FocusEvent, "target">) => {
    if (!(target instanceof HTMLElement)) return;
    const others = places.filter((place) => place.deref()?.isConnected && place.deref() !== target);
    places = [...others, new WeakRef(target)].slice(-KEPT_PLACES);
  };
  note({ target: document.activeElement });
  document.addEventListener("focusin", note, true);
  return () => document.removeEventListener("focusin", note, true);
}

/**
 * When what is `open` closes, hands the focus back to where it was before: to the button that was pressed, or to that of
 * the menu whose item it was. Whoever has gone on to another field keeps it there.
 */
export function useFocusReturn(open = true): void {
  // A moment later a dialog is marked as closed, which may fade for a while yet.
  useEffect(() => (open ? () => queueMicrotask(returnFocus) : undefined), [open]);
}

function returnFocus(): void {
  for (const place of places.toReversed()) {
    if (!isLeft(document.activeElement)) return;
    const element = place.deref();
    if (element?.isConnected && !isLeft(element)) element.focus({ preventScroll: true });
  }
}

function isLeft(element: Element | null): boolean {
  return element === document.body || Boolean(element?.closest("[aria-modal][data-closed]"));
}
