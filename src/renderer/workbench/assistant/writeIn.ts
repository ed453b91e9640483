import { topmostPopup } from "../../ui-kit/overlays/topmostPopup.ts";

/** Whoever chooses a chat or begins one writes there, whatever had the cursor before. */
export function writeIn(place: "chat" | "home"): void {
  const takeCursor = () => {
    // A notification can lead to a chat that a dialog covers.
    if (topmostPopup()) return;
    (document.activeElement as HTMLElement | null)?.blur();
    document.querySelector<HTMLElement>(`[data-slot=${place}] [role=textbox]`)?.focus({ preventScroll: true });
  };
  takeCursor();
  // The place may only now come to light, and a popup that closes has given the cursor back to where it was.
  setTimeout(() => document.activeElement?.closest(`[data-slot=${place}]`) || takeCursor());
}
