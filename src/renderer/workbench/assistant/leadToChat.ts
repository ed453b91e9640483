import { isFieldInUse } from "../../ui-kit/fieldInUse.ts";

/** Whoever was led to the chat writes there, unless they are writing somewhere already. */
export function leadToChat(): void {
  if (takesCursor()) return;
  (document.activeElement as HTMLElement | null)?.blur();
  // The chat may only now come to light.
  setTimeout(takesCursor);
}

function takesCursor(): boolean {
  const message = document.querySelector<HTMLElement>("[data-slot=chat] [role=textbox]");
  if (!isFieldInUse()) message?.focus({ preventScroll: true });
  return isFieldInUse();
}
