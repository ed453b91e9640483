/** Runs in every frame, in a world of its own: the frame's code can neither reach `tell` nor fake a key for it. */
export default function catchCloseKey(tell: (modifier: "ctrl" | "meta") => void): void {
  const onKeyDown = (event: KeyboardEvent) => {
    const { isTrusted, key, ctrlKey, metaKey, altKey } = event;
    if (!isTrusted || key !== "w" || altKey || !(ctrlKey || metaKey)) return;
    event.preventDefault();
    tell(ctrlKey ? "ctrl" : "meta");
  };
  const listen = () => addEventListener("keydown", onKeyDown, true);
  listen();
  // `document.open()` takes away all listeners.
  new MutationObserver(listen).observe(document, { childList: true });
}
