import { type KeyboardEvent, useCallback, useRef } from "react";
import { isFieldInUse, isFocusFree } from "./fieldInUse.ts";
import { isComposingKey } from "./isComposingKey.ts";

/** Also a card that is pressed as a whole, but no part of a text that is edited. */
const CONTROLS =
  ":is(button, a, summary, .cursor-pointer, [role=button], [role=combobox]):not(input, [contenteditable=true] a)";
const FIELDS = "input, textarea, button:not([role=menuitem], [role=menuitem] *)";

export const isOnControl = ({ target }: Pick<Event, "target">): boolean =>
  (target as Element).closest(CONTROLS) !== null;

/** For the page's root: whoever presses a control while writing keeps the cursor in the text. Returns what ends it. */
export function keepCursorInText(): () => void {
  const keep = (press: Event) => {
    if (!isFieldInUse() || !isOnControl(press)) return;
    const text = document.activeElement as HTMLElement;
    // The browser drags only what may take the focus.
    if ((press.target as Element).closest("[draggable=true]")) setTimeout(() => text.focus({ preventScroll: true }));
    else press.preventDefault();
  };
  // With the cursor still there, the middle button would also paste into the text what was selected last.
  const pasteNothing = (release: MouseEvent) =>
    release.button === 1 && isOnControl(release) && release.preventDefault();
  const ending = new AbortController();
  const options = { capture: true, signal: ending.signal };
  addEventListener("mousedown", keep, options);
  addEventListener("mouseup", pasteNothing, options);
  return () => ending.abort();
}

/** For `initialFocus`: a popup that the pointer opens, or merely passes, leaves the cursor with somebody who is writing. */
export const byKeyboard = (interaction: string): boolean => interaction === "keyboard";

/** For a popup. It hands the keys back to the text that had them, or that its button belongs to, or else to its button. */
export function useWayBack() {
  const popup = useRef<HTMLElement>(null);
  const text = useRef<HTMLElement>(null);
  const message = useRef<HTMLElement>(null);
  const noteOpening = useCallback(() => {
    const focused = document.activeElement as HTMLElement;
    text.current = isFieldInUse() ? focused : null;
    message.current = focused.closest("[data-slot=message]")?.querySelector<HTMLElement>("[role=textbox]") ?? null;
  }, []);
  const ref = useCallback(
    (element: HTMLElement | null) => {
      popup.current = element;
      if (element) noteOpening();
    },
    [noteOpening],
  );
  return {
    popup,
    noteOpening,
    ref,
    // Whoever has gone on elsewhere stays there.
    finalFocus: () => isFocusFree() && (text.current ?? message.current ?? true),
    /** Where there is only something to choose, a letter or a space is meant for that text. It closes the popup. */
    onKeyDownCapture(event: KeyboardEvent) {
      const { key, ctrlKey, metaKey, altKey, currentTarget } = event;
      const writes = (key.length === 1 || isComposingKey(event)) && !ctrlKey && !metaKey && !altKey;
      if (!text.current || !writes || currentTarget.querySelector(FIELDS)) return;
      event.stopPropagation();
      // One that is fading out would leave the key to what lies beneath.
      if (currentTarget.matches("[data-open]"))
        currentTarget.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
      text.current.focus();
    },
  };
}
