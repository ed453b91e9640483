import { labelOf } from "./elementNames.page.ts";
import { stateOf } from "./elementState.page.ts";
import { shownTextOf } from "./fieldValues.page.ts";
import type { RewrittenField } from "./pageScriptTerms.ts";
import { refusal } from "./refusal.page.ts";
import { isSameText } from "./typing.page.ts";

/** As in a snapshot. */
const MAX_NAME_LENGTH = 120;
const KEY = Symbol.for("korvane.filled");

interface KnownText {
  text: string;
  /** The step in which the agent is told of it: it wrote all calls of that one before it could read so. */
  toldIn?: number;
}

/** What the agent knows that the fields hold which it has filled in and not yet sent. */
export function filledTexts(): Map<Element, KnownText> {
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
 * about to fill in anew doesn't matter. With a step, it has to be read before a press.
 */
export function tellRewritten(toldIn?: number, except?: Element): RewrittenField[] {
  const texts = filledTexts();
  const isRewritten = (field: Element, text: string) =>
    field.checkVisibility() && !isSameText(shownTextOf(field), text);
  const rewritten = [...texts].filter(([field, { text }]) => field !== except && isRewritten(field, text));
  for (const [field] of rewritten) texts.set(field, { text: shownTextOf(field), toldIn });
  return rewritten.map(([field]) => describe(field));
}

/** Before a press, which may send what the fields hold. */
export function requireRead(step: number, except?: Element): void {
  tellRewritten(step, except);
  const unread = [...filledTexts()].filter(([field, { toldIn }]) => toldIn === step && field !== except);
  const fields = unread.flatMap(([field]) => (field.checkVisibility() ? describe(field) : []));
  if (fields.length === 0) return;
  throw refusal(
    `the page has changed what you filled in, and nothing was done: ${JSON.stringify(fields)}; call it again only if that is right`,
  );
}

function describe(field: Element): RewrittenField {
  const { value = "", ...state } = stateOf(field, "");
  return { name: labelOf(field).slice(0, MAX_NAME_LENGTH), value: value.slice(0, MAX_NAME_LENGTH), ...state };
}
