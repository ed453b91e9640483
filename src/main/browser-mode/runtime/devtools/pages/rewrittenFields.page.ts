import { labelOf } from "./elementNames.page.ts";
import { stateOf } from "./elementState.page.ts";
import { shownTextOf } from "./fieldValues.page.ts";
import type { RewrittenField } from "./pageScriptTerms.ts";

/** As in a snapshot. */
const MAX_NAME_LENGTH = 120;
const KEY = Symbol.for("korvane.filled");

/** What the agent knows that the fields hold which it has filled in and not yet sent. */
export function filledTexts(): Map<Element, string> {
  const known = Reflect.get(document, KEY);
  if (known) return known;
  const texts = new Map();
  // What has been sent may be emptied at any time. Without a button, the page only calculates with it.
  addEventListener("submit", ({ submitter }) => submitter && texts.clear(), true);
  Reflect.set(document, KEY, texts);
  return texts;
}

/**
 * Pages write some texts anew, or drop them, once their field is left: "46.24" may by now be "4624". What the agent is
 * about to fill in anew doesn't matter.
 */
export function tellRewritten(except?: Element): RewrittenField[] {
  const texts = filledTexts();
  const isRewritten = (field: Element, text: string) => field.checkVisibility() && shownTextOf(field) !== text;
  const rewritten = [...texts].filter(([field, text]) => field !== except && isRewritten(field, text));
  return rewritten.map(([field]) => {
    texts.set(field, shownTextOf(field));
    return { name: labelOf(field).slice(0, MAX_NAME_LENGTH), value: "", ...stateOf(field, "") };
  });
}
