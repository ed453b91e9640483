import { useEffect, useState } from "react";

/**
 * A closing dialog hands no focus back, and a focus that lay inside it is lost. So that nobody has to walk the whole
 * page again, the next Tab returns to where they were, unless they press somewhere or the focus is placed first.
 */
export function useTabBackToOpener(): void {
  // Read while rendering, before a field of the dialog can take the focus by `autoFocus`.
  const [opener] = useState(() => document.activeElement);
  useEffect(
    () => () => {
      if (opener instanceof HTMLElement) leadNextTabTo(opener);
    },
    [opener],
  );
}

function leadNextTabTo(element: HTMLElement): void {
  const lead = (event: KeyboardEvent) => {
    if (event.key !== "Tab") return;
    stop();
    if (event.target !== document.body || element.closest("[aria-hidden=true]")) return;
    element.focus();
    if (document.activeElement !== document.body) event.preventDefault();
  };
  function stop() {
    window.removeEventListener("keydown", lead);
    window.removeEventListener("pointerdown", stop, true);
    window.removeEventListener("focusin", stop, true);
  }
  window.addEventListener("keydown", lead);
  window.addEventListener("pointerdown", stop, true);
  window.addEventListener("focusin", stop, true);
}
