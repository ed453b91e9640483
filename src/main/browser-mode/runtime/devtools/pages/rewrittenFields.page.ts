import { labelOf } from "./elementNames.page.ts";
import { stateOf } from "./elementState.page.ts";
import { shownTextOf } from "./fieldValues.page.ts";
import type { RewrittenField } from "./pageScriptTerms.ts";

const KEY = Symbol.for("korvane.filled");

/** What the agent has been told that the fields hold which it has filled in. */
function knownTexts(): Map<Element, string> {
  const known = Reflect.get(document, KEY) ?? new Map();
  Reflect.set(document, KEY, known);
  return known;
}

export function noteFilled(field: Element, text: string): void {
  knownTexts().set(field, text);
}

/** Pages write some texts anew, or drop them, once their field is left: "46.24" may by now be "4624". */
export function tellRewritten(): RewrittenField[] {
  const known = knownTexts();
  const rewritten = [...known].filter(([field, text]) => field.isConnected && shownTextOf(field) !== text);
  return rewritten.map(([field]) => {
    known.set(field, shownTextOf(field));
    return { name: labelOf(field), value: "", ...stateOf(field, "") };
  });
}
