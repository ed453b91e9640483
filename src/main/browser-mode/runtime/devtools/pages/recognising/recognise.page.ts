import { controlOf, controlsOnPage } from "../reading/controlsOnPage.page.ts";
import { labelOf, nameOf } from "../reading/elementNames.page.ts";
import { type PageReading, type ReadText, readPage, TICK, wordsOf } from "../reading/readPage.page.ts";
import { refusal } from "../reading/refusal.page.ts";
import { namesIn, says } from "./namedTexts.page.ts";
import { type Seen, seenAmong, textsAround, wordsBeside, wordsUnderHeading } from "./seenControls.page.ts";

export interface Meant {
  seen: Seen;
  /** The page by then. Without it, nothing has to be as it was. */
  before?: PageReading;
  /** A text in its row. */
  beside: string;
  /** As refusals call it, and what has shown it. */
  name: string;
  view: "snapshot" | "picture";
}

/** Also a small one beside the button that asks. */
export const DIALOG = "dialog, [role=dialog], [role=alertdialog], [role=tooltip]";
const MOST_TOLD = 300;
const NAMED = "call it again with a text in `beside` that only its row has";

/**
 * Which "Accept" is pressed in a list that has changed? The agent saw #17 Mia, #18 Tom and #19 Mia, and means the first.
 * - `beside` says "#17", which only one row has: that row's, wherever it stands by now.
 * - It says "Mia", as two rows do, "1", which only counts them, or nothing: the same one as before, if its row still says
 *   all that it said, also in its fields. What a page calculates there may change.
 * - When the page has drawn the list anew, the same one is the only one whose row says all that.
 * - Otherwise none. The refusal tells what stands there now, so that the agent can name it without a new look.
 */
export function recognise(meant: Meant): Seen {
  const { seen, beside, name, view } = meant;
  const [now, names] = [readPage(), namesIn(beside, seen.place)];
  const isThere = seen.element.isConnected;
  // Whoever uses what is hidden by now says so.
  if (isThere && !now.spans.has(seen.element)) return seen;
  const found = findAgain(now, names, meant);
  if (!isThere && !found) throw refusal(`${name} is gone, and nothing was done; ${NAMED}, or take a new ${view}`);

  const refuse = (reason: string) =>
    refusal(`${name} ${reason}, and nothing was done; if it is what you mean, ${NAMED}; otherwise take a new ${view}`);
  const label = labelOf(controlOf((found ?? seen).element));
  if (label !== seen.label && !says(label, names)) throw refuse(`is now ${JSON.stringify(nameOf(seen.element))}`);
  if (found) return found;
  const words = seen.row ? wordsBeside(seen, now) : wordsUnderHeading(seen, now);
  const told = `stands beside ${JSON.stringify(words.slice(0, MOST_TOLD))}`;
  if (names.length === 0) throw refuse(`now ${told}`);
  const text = JSON.stringify(beside);
  throw refuse(isNamed(seen, now, names) ? `${told}, and another one beside ${text}, too` : `${told} and not ${text}`);
}

function findAgain(now: PageReading, names: RegExp[], { seen, before = now }: Meant): Seen | undefined {
  const isThere = seen.element.isConnected;
  const isNaming = names.length > 0;
  const earlier = textsAround(seen, before);
  const saysTheSame = (it: Seen) => {
    const { above, inRow } = textsAround(it, now);
    // An order's head that names it may go on telling other things.
    const told = says(wordsOf(above), names) ? earlier.inRow : [...earlier.above, ...earlier.inRow];
    // The last item of an order has its number in its own row.
    return holdsAll([...above, ...inRow], told) && !inRow.some(hasMovedHere);
  };
  /** The page or the agent may have written a value anew. One that another field held is there with its row. */
  const hasMovedHere = ({ kind, text }: ReadText) =>
    kind === "value" &&
    text !== TICK &&
    !earlier.inRow.some((it) => it.text === text) &&
    holdersOf(text, now) <= holdersOf(text, before);
  const isMeant = (it: Seen) =>
    isNamed(it, now, names) ||
    // A form may have a row for each field. What it is for stands elsewhere.
    (it.row && !it.place && says(wordsOf(now.texts), names) && saysTheSame(it));

  const others = !isThere || (isNaming && seen.row) ? namesakesOf(seen) : [];
  const rows = (isThere ? [seen, ...others] : others).filter(isNaming ? isMeant : saysTheSame);
  const found = rows.length > 1 ? rows.filter(saysTheSame) : rows;
  if (found.includes(seen)) return seen;
  // A customer may have two orders: only a text that no other row had leads on to another element.
  const mayHaveMoved = !isThere || (isNamed(seen, before, names) && !others.some((it) => isNamed(it, before, names)));
  return mayHaveMoved && found.length === 1 ? found[0] : undefined;
}

/** Whether the agent's text stands in its row, or above that. */
function isNamed(it: Seen, reading: PageReading, names: RegExp[]): boolean {
  const { above, inRow } = textsAround(it, reading);
  return says(`${wordsOf(above)} ${it.row ? wordsOf(inRow) : wordsUnderHeading(it, reading)}`, names);
}

/** There may be more, as under the pointer, and other values. */
function holdsAll(texts: ReadText[], earlier: ReadText[]): boolean {
  const now = new Set(texts.map(({ text }) => text));
  return earlier.every(({ kind, text }) => kind === "value" || now.has(text));
}

const holdersOf = (value: string, { texts }: PageReading) =>
  texts.filter(({ kind, text }) => kind === "value" && text === value).length;

/** A button above a list, for all that is ticked there, is none of those in its rows, and nor is one in a dialog over them. */
function namesakesOf({ element, label, row }: Seen): Seen[] {
  const isShown = (it: Element) => it.checkVisibility({ visibilityProperty: true });
  const all = controlsOnPage().filter((it) => labelOf(it) === label && isShown(it));
  return seenAmong(all, all).filter(
    (it) =>
      it.element !== controlOf(element) && !it.row === !row && it.element.closest(DIALOG) === element.closest(DIALOG),
  );
}
