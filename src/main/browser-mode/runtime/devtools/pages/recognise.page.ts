import { controlOf, controlsOnPage } from "./controlsOnPage.page.ts";
import { labelOf, nameOf } from "./elementNames.page.ts";
import { namesIn, says } from "./namedTexts.page.ts";
import { type PageReading, readPage, wordsOf } from "./readPage.page.ts";
import { refusal } from "./refusal.page.ts";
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

const DIALOG = "dialog, [role=dialog], [role=alertdialog]";
const MOST_TOLD = 300;
const NAMED = "call it again with a text in `beside` that only its row has";

/**
 * Gives what is meant as it stands now: pages draw other things into the same nodes, or all of a list anew.
 * - The agent's text names a row. The control in that row is meant, also where it has moved.
 * - Without a text, or when several rows have it, the very element is meant, and its row has to say what it said.
 *
 * Else it fails and tells what the row says now, so that the agent can name it without a new look.
 */
export function recognise({ seen, before, beside, name, view }: Meant): Seen {
  const [now, names] = [readPage(), namesIn(beside)];
  const isNaming = names.length > 0;
  const isThere = seen.element.isConnected;
  // Whoever uses what is hidden by now says so.
  if (isThere && !now.spans.has(seen.element)) return seen;

  const isSame = (it: Seen) => !before || saysTheSame(it, now, seen, before, names);
  const isNamed = (it: Seen) =>
    isNamedIn(it, now, names) ||
    // A form may have a row for each field. What it is for stands elsewhere.
    (it.row && !it.hasNamesakes && isSame(it) && says(wordsOf(now.texts), names));
  const others = !isThere || (isNaming && seen.row) ? namesakesOf(seen) : [];
  const named = (isThere ? [seen, ...others] : others).filter(isNamed);
  const meant = isNaming && named.length === 1 ? named : named.filter(isSame);
  // A customer may have two orders: only a text that no other row had leads on to another element.
  const mayHaveMoved =
    !isThere || (before && [seen, ...others].every((it) => isNamedIn(it, before, names) === (it === seen)));
  const found = meant.includes(seen) ? seen : mayHaveMoved && meant.length === 1 ? meant[0] : undefined;
  if (!isThere && !found) throw refusal(`${name} is gone, and nothing was done; ${NAMED}, or take a new ${view}`);

  const refuse = (reason: string) =>
    refusal(`${name} ${reason}, and nothing was done; if it is what you mean, ${NAMED}; otherwise take a new ${view}`);
  const label = labelOf(controlOf((found ?? seen).element));
  if (label !== seen.label && !(isNaming && says(label, names))) {
    throw refuse(`is now ${JSON.stringify(nameOf(seen.element))}`);
  }
  if (found) return found;
  const words = seen.row ? wordsBeside(seen, now) : wordsUnderHeading(seen, now);
  const told = `stands beside ${JSON.stringify(words.slice(0, MOST_TOLD))}`;
  if (!isNaming) throw refuse(`now ${told}`);
  const text = JSON.stringify(beside);
  throw refuse(named.includes(seen) ? `${told}, and another one beside ${text}, too` : `${told} and not ${text}`);
}

function isNamedIn(it: Seen, reading: PageReading, names: RegExp[]): boolean {
  const { above, inRow } = textsAround(it, reading);
  return says(`${wordsOf(above)} ${it.row ? wordsOf(inRow) : wordsUnderHeading(it, reading)}`, names);
}

/** It may tell more, as under the pointer, and hold other values. */
function saysTheSame(it: Seen, now: PageReading, seen: Seen, before: PageReading, names: RegExp[]): boolean {
  // What names it may go on telling other things, such as the head of an order above its items.
  const isNamedAbove = names.length > 0 && says(wordsOf(textsAround(it, now).above), names);
  const textsOf = (one: Seen, reading: PageReading) => {
    const { above, inRow } = textsAround(one, reading);
    return [...(isNamedAbove ? [] : above), ...inRow].flatMap(({ kind, text }) => (kind === "value" ? [] : text));
  };
  const texts = new Set(textsOf(it, now));
  return textsOf(seen, before).every((text) => texts.has(text));
}

/** A button above a list, for all that is ticked there, is none of those in its rows, and nor is one in a dialog over them. */
function namesakesOf({ element, label, row }: Seen): Seen[] {
  const isShown = (it: Element) => it.checkVisibility({ visibilityProperty: true });
  const all = controlsOnPage().filter((it) => labelOf(it) === label && isShown(it));
  return seenAmong(all, all).filter(
    (it) =>
      it.element !== controlOf(element) && !it.row === !row && it.element.closest(DIALOG) === element.closest(DIALOG),
  );
}
