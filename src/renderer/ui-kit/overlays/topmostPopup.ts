/**
 * Takes the last match in document order, or undefined without one.
 */
export function topmostPopup(): HTMLElement | undefined {
  return [...document.querySelectorAll<HTMLElement>("[aria-modal][data-open]")].at(-1);
}
