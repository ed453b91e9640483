import { controlOf, controlsOnPage } from "./controlsOnPage.page.ts";
import { labelOf, nameOf } from "./elementNames.page.ts";
import { namesIn, says } from "./namedTexts.page.ts";
import { type PageReading, readPage, wordsOf } from "./readPage.page.ts";
import { refusal } from "./refusal.page.ts";
import { type Row, rowsOf } from "./rowsOf.page.ts";
import { tellingTexts, wordsAbove, wordsBeside, wordsInRow } from "./rowTexts.page.ts";

/** An element as the agent has seen it. */
export interface Seen {
  element: Element;
  label: string;
  row: Row;
}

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

export function seenAmong(elements: Element[], all = controlsOnPage()): Seen[] {
  const rows = rowsOf(elements, [...new Set([...all, ...elements])]);
  return elements.flatMap((element) => {
    const row = rows.get(element);
    return row ? { element, label: labelOf(element), row } : [];
  });
}

/**
 * Pages draw other things into the same nodes, or all of a list anew. So a text of the agent's tells which one is meant: the one
 * in whose own row it stands by now. Without one, or when it stands in several, the row has to say what it said.
 */
export function recognise({ seen, before, beside, name, view }: Meant): Seen {
  const [reading, names] = [readPage(), namesIn(beside)];
  const isNaming = names.length > 0;
  const isThere = seen.element.isConnected;
  // Whoever uses what is hidden by now says so.
  if (isThere && !reading.spans.has(seen.element)) return seen;
  const isSame = (it: Seen) => {
    // What names it may go on telling other things, such as the head of an order above its items.
    const hasTitles = !isNaming || !says(wordsAbove(it, reading), names);
    // It may tell more under the pointer.
    const now = new Set(tellingTexts(it, reading, hasTitles));
    return !before || tellingTexts(seen, before, hasTitles).every((text) => now.has(text));
  };
  const isNamedIn = (it: Seen, then: PageReading) => says(`${wordsAbove(it, then)} ${wordsInRow(it, then)}`, names);
  const isNamed = (it: Seen) =>
    isNamedIn(it, reading) ||
    // A form may have a row for each field. What it is for stands elsewhere.
    (it.row.part && !it.row.hasNamesakes && isSame(it) && says(wordsOf(reading.texts), names));
  const others = !isThere || (isNaming && seen.row.part) ? namesakesOf(seen) : [];
  const named = (isThere ? [seen, ...others] : others).filter(isNamed);
  const meant = isNaming && named.length === 1 ? named : named.filter(isSame);
  // Only a text that has told it from the others leads on to where it is by now: a customer may have two orders.
  const mayHaveMoved = !isThere || (before && [seen, ...others].every((it) => isNamedIn(it, before) === (it === seen)));
  const found = meant.includes(seen) ? seen : mayHaveMoved && meant.length === 1 ? meant[0] : undefined;

  if (!isThere && !found) throw refusal(`${name} is gone, and nothing was done; ${NAMED}, or take a new ${view}`);
  const refuse = (reason: string) =>
    refusal(`${name} ${reason}, and nothing was done; if it is what you mean, ${NAMED}; otherwise take a new ${view}`);
  const label = labelOf(controlOf((found ?? seen).element));
  if (label !== seen.label && !(isNaming && says(label, names))) {
    throw refuse(`is now ${JSON.stringify(nameOf(seen.element))}`);
  }
  if (found) return found;
  const words = seen.row.part ? wordsBeside(seen, reading) : wordsInRow(seen, reading);
  const told = `stands beside ${JSON.stringify(words.slice(0, MOST_TOLD))}`;
  if (!isNaming) throw refuse(`now ${told}`);
  const text = JSON.stringify(beside);
  throw refuse(isNamed(seen) ? `${told}, and another one beside ${text}, too` : `${told} and not ${text}`);
}

/** A button above a list, for all that is ticked there, is none of those in its rows, and nor is one in a dialog over them. */
function namesakesOf({ element, label, row }: Seen): Seen[] {
  const isShown = (it: Element) => it.checkVisibility({ visibilityProperty: true });
  const all = controlsOnPage().filter((it) => labelOf(it) === label && isShown(it));
  return seenAmong(all, all).filter(
    (it) =>
      it.element !== controlOf(element) &&
      !it.row.part === !row.part &&
      it.element.closest(DIALOG) === element.closest(DIALOG),
  );
}
