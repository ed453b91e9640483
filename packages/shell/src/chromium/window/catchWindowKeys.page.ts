/**
 * Runs in every frame, in a world of its own: the frame's code can neither reach `tellOfClose` nor fake a key for it. Chromium
 * would close or reload the whole window.
 */
export default function catchWindowKeys(tellOfClose: (modifier: "ctrl" | "meta") => void): void {
  const onKeyDown = (event: KeyboardEvent) => {
    const { isTrusted, key, ctrlKey, metaKey, altKey } = event;
    if (!isTrusted || altKey) return;
    const isCommand = ctrlKey || metaKey;
    const reloads = key === "F5" || (isCommand && key.toLowerCase() === "r");
    if (!reloads && !(isCommand && key === "w")) return;
    event.preventDefault();
    if (reloads) location.reload();
    else tellOfClose(ctrlKey ? "ctrl" : "meta");
  };
  const listen = () => addEventListener("keydown", onKeyDown, true);
  listen();
  // `document.open()` takes away all listeners.
  new MutationObserver(listen).observe(document, { childList: true });
}
