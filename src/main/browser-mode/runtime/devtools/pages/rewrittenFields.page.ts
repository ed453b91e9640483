import { controlOf } from "./controlsOnPage.page.ts";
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
  /** The name of the buttons that send it, each from its row of a list. */
  sentBy?: string;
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
 * It may be emptied at any time then. But what stands above a list is to hold for its next row, too. Buttons without a name,
 * such as a plus and a minus, aren't known to do the same.
 */
export function noteSent(label: string, row: Element): void {
  for (const [field, known] of filledTexts()) {
    if (label && !row.contains(field)) known.sentBy ??= label;
    if (known.sentBy === undefined || !field.isConnected) filledTexts().delete(field);
  }
}

/**
 * Pages write some texts anew, or drop them, once their field is left: "46.24" may by now be "4624". What the agent is
 * about to fill in anew doesn't matter.
 */
export function rewrittenFields(pressed?: Element): [Element, KnownText][] {
  return [...filledTexts()].filter(([field, { text, sentBy }]) => {
    const now = shownTextOf(field);
    const isSentAgain = pressed && labelOf(controlOf(pressed)) === sentBy && !isSameText(now, "");
    const matters = field !== pressed && (sentBy === undefined || isSentAgain);
    return matters && field.checkVisibility() && !isSameText(now, text);
  });
}

/** With a step, it has to be read before a press. */
export function tellRewritten(toldIn?: number, pressed?: Element): RewrittenField[] {
  const rewritten = rewrittenFields(pressed);
  for (const [field, known] of rewritten) Object.assign(known, { text: shownTextOf(field), toldIn });
  return rewritten.map(([field]) => describe(field));
}

/** Before a press, which may send what the fields hold. */
export function requireRead(step: number, pressed?: Element): void {
  tellRewritten(step, pressed);
  const unread = [...filledTexts()].filter(([field, { toldIn }]) => toldIn === step && field !== pressed);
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
