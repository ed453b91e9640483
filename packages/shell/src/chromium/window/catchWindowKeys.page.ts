import { listenForGood } from "./listenForGood.page.ts";

/**
 * Runs in every frame, in a world of its own: the frame's code can neither reach what is given here nor fake a press for it.
 * Chromium would close or reload the whole window.
 */
export default function catchWindowKeys(
  tellOfClose: (modifier: "ctrl" | "meta") => void,
  tellOfPress: () => void,
): void {
  listenForGood("pointerdown", ({ isTrusted }) => {
    if (isTrusted) tellOfPress();
  });
  listenForGood("keydown", (event) => {
    const { isTrusted, key, ctrlKey, metaKey, altKey } = event;
    if (!isTrusted) return;
    tellOfPress();
    const isCommand = (ctrlKey || metaKey) && !altKey;
    const reloads = (key === "F5" && !altKey) || (isCommand && key.toLowerCase() === "r");
    if (!reloads && !(isCommand && key === "w")) return;
    event.preventDefault();
    if (reloads) location.reload();
    else tellOfClose(ctrlKey ? "ctrl" : "meta");
  });
}
