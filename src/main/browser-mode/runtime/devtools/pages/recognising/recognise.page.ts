import { ROWS } from "#shared/cellsByRow.page.ts";
import { closestShown, holds, isText } from "#shared/shownTree.page.ts";
import { controlOf, controlsOnPage, INTERACTIVE, OVERLAY } from "../reading/controlsOnPage.page.ts";
import { labelOf, nameOf } from "../reading/elementNames.page.ts";
import { isSameText } from "../reading/fieldValues.page.ts";
import { type PageReading, type ReadText, readPage, TICK, textsIn, wordsOf } from "../reading/readPage.page.ts";
import { refusal } from "../reading/refusal.page.ts";
import { namesIn, says } from "./namedTexts.page.ts";
import { type Seen, seenAmong, textsAround, wordsBeside, wordsUnderHeading } from "./seenControls.page.ts";

export interface Meant {
  seen: Seen;
  /** The page by then. Without it, nothing has to be as it was. */
  before?: PageReading;
  /** As refusals call it, and what has shown it. */
  name: string;
  view: "snapshot" | "picture";
}

/** What the agent knows, and a text in the row of what it means. */
interface Look {
  elements: Seen[];
  /** What fields hold since it has filled them in. */
  filledIn: Map<Element, ReadText[]>;
  pressedIn: Set<Seen["row"]>;
  beside: string;
}

const MOST_TOLD = 300;
const NAMED = "call it again with a text in `beside` that only its row has";

/**
 * Which "Accept" is pressed in a list that has changed? The agent saw #17 Mia, #18 Tom and #19 Mia, and means the first.
 * - `beside` says "#17", which only its row has: that row, wherever it stands by now, and whatever else has changed there.
 * - It says "Mia", as two rows do or did, "1", which only counts them, or nothing: the same one as before, if its row still
 *   says all that it said, also in its fields, but for what the agent has filled in or ticked since.
 * - When the page has drawn the list anew, the same one is the only one whose row says all that.
 * - Otherwise none. The refusal tells what stands there now, so that the agent can name it without a new look.
 */
export function recognise(meant: Meant, look: Look): Seen {
  const { seen, name, view } = meant;
  const [now, names] = [readPage(), namesIn(look.beside, seen.place)];
  const isThere = seen.element.isConnected;
  // Whoever uses what is hidden by now says so.
  if (isThere && !now.spans.has(seen.element)) return seen;
  const found = findAgain(now, names, meant, look);
  if (!isThere && !found) throw refusal(`${name} is gone, and nothing was done; ${NAMED}, or take a new ${view}`);

  const refuse = (reason: string) =>
    refusal(`${name} ${reason}, and nothing was done; if it is what you mean, ${NAMED}; otherwise take a new ${view}`);
  const label = labelOf(controlOf((found ?? seen).element));
  // Bootstrap gives a picture button its tooltip's text as a name, as the pointer comes.
  const isSame = !seen.label || !label || label === seen.label || says(label, names);
  if (!isSame) throw refuse(`is now ${JSON.stringify(nameOf(seen.element))}`);
  if (found) return found;
  const words = seen.row ? wordsBeside(seen, now) : wordsUnderHeading(seen, now);
  throw refuse(`now stands beside ${JSON.stringify(words.slice(0, MOST_TOLD))}`);
}

function findAgain(now: PageReading, names: RegExp[], { seen, before = now }: Meant, look: Look): Seen | undefined {
  // In an editor or a part of a date, what stood there is a text of the page.
  const filledIn = new Map(
    [...look.filledIn].flatMap(([field, texts]) => textsIn(field, before).map((it) => [it, texts] as const)),
  );
  // Below its row, a total or a button may count what is chosen.
  const startOf = (it: Element) => before.spans.get(it)?.from ?? 0;
  const titles = seen.titles.filter((it) => !seen.row || startOf(it) < startOf(seen.row));
  // Drawn anew, another row may lack only what told this one apart.
  const isThere = seen.element.isConnected;
  const isPointedAt = ({ pointedAt }: PageReading) => pointedAt.some((it) => it === seen.row);
  const isNews = ({ source }: ReadText) =>
    isText(source) &&
    !before.texts.some((it) => it.source === source) &&
    !closestShown(source.parentElement, INTERACTIVE);
  // With the pointer come buttons. Another text in its place, such as an order's new state, is a change.
  const hasChanged = isPointedAt(now) && textsAround(seen, now).some(isNews);
  const pointedRow = isPointedAt(now) === isPointedAt(before) || hasChanged ? undefined : seen.row;
  const known = textsAround({ ...seen, titles }, before).flatMap((it) =>
    isThere && isGone(it, pointedRow, now) ? [] : (filledIn.get(it) ?? it),
  );
  const saysTheSame = (it: Seen) => {
    const texts = textsAround(it, now);
    // There may be more, as under the pointer.
    return known.every(({ text }) => text === TICK || texts.some((other) => isSameText(other.text, text)));
  };
  const isMeant = (it: Seen) =>
    isNamed(it, now, names) ||
    // A form may have a row for each field. What it is for stands elsewhere.
    (it.row && !it.place && says(wordsOf(now.texts), names) && saysTheSame(it));

  const rows = isThere ? [seen] : [];
  if (!isThere || names.length > 0) rows.push(...likesOf(seen, seenAmong(controlsNamed(seen.label))));
  const named = rows.filter(names.length > 0 ? isMeant : saysTheSame);
  // A customer may have two orders, of which one has left the list.
  const namedThen = [seen, ...likesOf(seen, look.elements)].filter((it) => isNamed(it, before, names));
  const isShared = named.length > 1 || namedThen.length > 1;
  const found = isShared ? named.filter(saysTheSame) : named;
  // Of boxes that only pictures tell apart, another has gone than was pressed: the page has filled the others anew.
  const wasPressed = ({ row }: Seen) => look.pressedIn.has(row);
  const isTwin = (it: Seen) => wordsBeside(it, before) === wordsBeside(seen, before);
  const hasTwinGone = likesOf(seen, look.elements).some(
    (it) => !it.element.isConnected && before.spans.has(it.element) && !wasPressed(it) && isTwin(it),
  );
  if (seen.row && hasTwinGone && !wasPressed(seen)) return undefined;
  if (found.includes(seen)) return seen;
  const mayHaveMoved = !isThere || (!isShared && namedThen.includes(seen));
  return mayHaveMoved && found.length === 1 ? found[0] : undefined;
}

/**
 * Though nothing has changed: what a row shows only under the pointer, and what is merely said of a thing. jQuery UI takes a tooltip's
 * text away as the pointer comes, and Semi a field's cross as the focus goes.
 */
function isGone({ source, kind, text }: ReadText, row: Element | undefined, now: PageReading): boolean {
  if (now.texts.some((it) => it.source === source && it.kind === kind)) return false;
  if (!isText(source)) return kind === "title" || kind === "aria-label";
  return source.data.trim() === text && row?.matches(ROWS) === true && holds(row, source);
}

const controlsNamed = (label: string) => controlsOnPage().filter((it) => labelOf(it) === label);

/** Whether the agent's text stands in its row, or above that. */
function isNamed(it: Seen, reading: PageReading, names: RegExp[]): boolean {
  const around = wordsOf(textsAround(it, reading));
  return says(it.row ? around : `${around} ${wordsUnderHeading(it, reading)}`, names);
}

/** A button above a list, for all that is ticked there, is none of those in its rows, and nor is one in a dialog over them. */
function likesOf({ element, label, row }: Seen, all: Seen[]): Seen[] {
  const isLike = (it: Seen) =>
    it.label === label && !it.row === !row && it.element.closest(OVERLAY) === element.closest(OVERLAY);
  return all.filter((it) => it.element !== controlOf(element) && isLike(it));
}
