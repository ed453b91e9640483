import { isFieldAwaited } from "../../ui-kit/fieldInUse.ts";

const WITHOUT_USE = ":disabled, [hidden] *, [data-closed], [data-closed] *";

/**
 * Nothing has the focus, or what had it can't take keys any more, like the item of a menu that is fading out. Somebody
 * who types in another field keeps it.
 */
export function isFocusLost(): boolean {
  if (isFieldAwaited()) return false;
  const focused = document.activeElement;
  return !focused || focused === document.body || focused.matches(WITHOUT_USE);
}
