import { type KeyboardEvent, type RefObject, useEffect, useRef } from "react";
import { useOutsidePress } from "../useOutsidePress.ts";

export interface EditEnd {
  /** Escape drops what was typed. */
  keeps: boolean;
  /** The focus is still in the field, and has to go somewhere. */
  byKey: boolean;
}

/**
 * For a field that edits a name where it stands. It ends once: with Enter, Escape or by leaving the field, whichever comes
 * first. While `canKeep` is false, only Escape ends it. `box` holds the field's own buttons.
 */
export function useInPlaceEdit(onEnd: (end: EditEnd) => void, canKeep = true, box?: RefObject<HTMLElement | null>) {
  const ref = useRef<HTMLInputElement>(null);
  const hasEnded = useRef(false);

  // A frame later, since the menu that has just closed first gives the focus back.
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      ref.current?.focus({ preventScroll: true });
      ref.current?.select();
      ref.current?.scrollIntoView({ block: "nearest" });
    });
    return () => cancelAnimationFrame(frame);
  }, []);

  function end(how: EditEnd) {
    // A field that a key has ended loses the focus as well.
    if (hasEnded.current || (how.keeps && !canKeep)) return;
    hasEnded.current = true;
    onEnd(how);
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Enter" && event.key !== "Escape") return;
    event.preventDefault();
    // A dialog around the field would take Escape for itself.
    event.stopPropagation();
    end({ keeps: event.key === "Enter", byKey: true });
  }

  const leave = () => end({ keeps: true, byKey: false });
  // A control that is pressed leaves the cursor in the field.
  useOutsidePress(box ?? ref, leave);
  return { end, field: { ref, onKeyDown, onBlur: leave } };
}
