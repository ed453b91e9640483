import { isFieldAwaited } from "../../ui-kit/fieldInUse.ts";

/** Nothing has the focus, or what had it can't take keys any more. Somebody who types in another field keeps it. */
export function isFocusLost(): boolean {
  if (isFieldAwaited()) return false;
  const focused = document.activeElement;
  return !focused || focused === document.body || focused.matches(":disabled, [hidden] *");
}
