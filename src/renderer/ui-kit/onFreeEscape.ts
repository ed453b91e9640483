import { isComposingKey } from "./isComposingKey.ts";

/**
 * For a panel beside which people work on: tells of an Escape wherever the cursor is. It listens last of all: a popup that
 * takes the key stops it on its way up, or marks it as handled.
 */
export function onFreeEscape(listener: (event: KeyboardEvent) => void): () => void {
  function onKeyDown(event: KeyboardEvent): void {
    // A key that is held down was pressed for something else.
    if (event.key !== "Escape" || event.repeat || event.defaultPrevented) return;
    if (!isComposingKey({ nativeEvent: event })) listener(event);
  }
  addEventListener("keydown", onKeyDown);
  return () => removeEventListener("keydown", onKeyDown);
}
