import type { FieldFill } from "./FieldFill.ts";
import fillField from "./fillField.page.ts?script";

/**
 * Fills only at the address that was matched; the page may have moved on since. The check stands before the call,
 * because `location` is the one thing that a page can't replace: even spreading the arguments would run its code.
 */
export function buildFillFieldScript(url: string, fill: FieldFill): string {
  return `location.href === ${JSON.stringify(url)} && (${fillField})(${JSON.stringify(fill)})`;
}
