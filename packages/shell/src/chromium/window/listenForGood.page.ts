/** `document.open()` takes away all listeners. */
export function listenForGood<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  // Adding the same listener again changes nothing, so this can run whenever the document's
  // children change.
  const listen = () => addEventListener(type, listener, true);
  listen();
  new MutationObserver(listen).observe(document, { childList: true });
}
