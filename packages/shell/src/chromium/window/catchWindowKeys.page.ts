/**
 * Runs in every frame, in a world of its own: the frame's code can neither reach what is given here nor fake a press for it.
 * Chromium would close or reload the whole window.
 */
export default function catchWindowKeys(
  tellOfClose: (modifier: "ctrl" | "meta") => void,
  tellOfPress: () => void,
): void {
  const onPress = ({ isTrusted }: Event) => {
    if (isTrusted) tellOfPress();
  };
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
  const listen = () => {
    addEventListener("pointerdown", onPress, true);
    addEventListener("keydown", onPress, true);
    addEventListener("keydown", onKeyDown, true);
  };
  listen();
  // `document.open()` takes away all listeners.
  new MutationObserver(listen).observe(document, { childList: true });
}
