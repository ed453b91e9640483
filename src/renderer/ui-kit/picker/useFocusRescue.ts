import { type RefObject, useLayoutEffect } from "react";

type ElementRef = RefObject<HTMLElement | null>;

/**
 * A focus that would vanish with the popup goes back to the trigger, and one that lies elsewhere is left alone.
 * The primitives do that only after their closing animation, and a quick Tab would be lost.
 */
export function useFocusRescue(open: boolean, popup: ElementRef, trigger: ElementRef): void {
  useLayoutEffect(() => {
    if (!open && popup.current?.contains(document.activeElement)) trigger.current?.focus();
  }, [open, popup, trigger]);
}
