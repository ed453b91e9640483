// Remembered, never looked up by its id: an element of that id which a page draws for itself is not ours.
let remembered: HTMLElement | undefined;

/** The column at the top of the window that all toasts share, made when it is first needed. */
export function getToastContainer(): HTMLElement | undefined {
  if (typeof document === "undefined") return undefined;
  if (remembered && document.body.contains(remembered)) return remembered;
  remembered = document.body.appendChild(document.createElement("div"));
  remembered.id = "toast-container";
  remembered.className = "pointer-events-none fixed inset-x-4 top-11 z-toast flex flex-col items-center gap-3";
  return remembered;
}

export function removeToastContainerIfEmpty(container: HTMLElement): void {
  if (container.childElementCount > 0) return;
  container.remove();
  if (container === remembered) remembered = undefined;
}
