import { type RefObject, useLayoutEffect, useRef } from "react";
import { isFieldInUse } from "../fieldInUse.ts";

type ElementRef = RefObject<HTMLElement | null>;

/**
 * A focus that would vanish with the popup goes back to the text that had it, or else to the trigger, and one that lies
 * elsewhere is left alone. The primitives do that only after their closing animation, and a quick Tab would be lost.
 */
export function useFocusRescue(open: boolean, popup: ElementRef, trigger: ElementRef): void {
  const text = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    if (open) text.current = isFieldInUse() ? (document.activeElement as HTMLElement) : null;
    else if (popup.current?.contains(document.activeElement)) (text.current ?? trigger.current)?.focus();
  }, [open, popup, trigger]);
}
