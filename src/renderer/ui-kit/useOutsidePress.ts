import { type RefObject, useEffect } from "react";
import { useLatest } from "./useLatest.ts";

/** For a popup that is drawn in place: tells of every press outside the element, for as long as the caller is shown. */
export function useOutsidePress(ref: RefObject<HTMLElement | null>, onPress: (event: PointerEvent) => void): void {
  const latestOnPress = useLatest(onPress);
  useEffect(() => {
    const listener = (event: PointerEvent) => {
      if (ref.current && !event.composedPath().includes(ref.current)) latestOnPress.current(event);
    };
    document.addEventListener("pointerdown", listener, { capture: true });
    return () => document.removeEventListener("pointerdown", listener, { capture: true });
  }, [ref, latestOnPress]);
}
