import type { MouseEvent } from "react";

/**
 * For a button's `onMouseDown`. A field that is left may show an error, and the panel, which grows upwards, would then
 * carry the button away from under the pointer before the click is complete.
 */
export function keepFocus(event: MouseEvent): void {
  event.preventDefault();
}
