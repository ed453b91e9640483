import { isFieldInUse, isFocusFree } from "../../ui-kit/fieldInUse.ts";

/** Whoever was led to the chat by the pointer writes there, unless they are writing somewhere already. */
export function leadToChat(): void {
  if (isFieldInUse()) return;
  (document.activeElement as HTMLElement | null)?.blur();
  // The chat may only now come to light.
  setTimeout(() => {
    const field = document.querySelector<HTMLElement>("[data-slot=chat] [role=textbox]");
    if (isFocusFree()) field?.focus({ preventScroll: true });
  });
}
