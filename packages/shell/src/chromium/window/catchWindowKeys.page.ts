import { listenForGood } from "./listenForGood.page.ts";

/**
 * Runs in every frame, in a world of its own: the frame's code can neither reach `tellOfClose` nor fake a key for it. Chromium
 * would close or reload the whole window.
 */
export default function catchWindowKeys(tellOfClose: (modifier: "ctrl" | "meta") => void): void {
  listenForGood("keydown", (event) => {
    const { isTrusted, key, ctrlKey, metaKey, altKey } = event;
    if (!isTrusted || altKey) return;
    const isCommand = ctrlKey || metaKey;
    const reloads = key === "F5" || (isCommand && key.toLowerCase() === "r");
    if (!reloads && !(isCommand && key === "w")) return;
    event.preventDefault();
    if (reloads) location.reload();
    else tellOfClose(ctrlKey ? "ctrl" : "meta");
  });
}
