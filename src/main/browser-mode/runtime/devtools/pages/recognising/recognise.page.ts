import { findAll } from "#shared/shownTree.page.ts";
import { BOX, controlOf } from "../reading/controlsOnPage.page.ts";
import { labelOf, nameOf } from "../reading/elementNames.page.ts";
import { isSameText, VALUE_FIELD } from "../reading/fieldValues.page.ts";
import { type PageReading, type ReadText, readPage, textsIn } from "../reading/readPage.page.ts";
import { refusal } from "../reading/refusal.page.ts";
import { namesIn, says } from "./namedTexts.page.ts";
import {
  kindOf,
  likeIn,
  marksOf,
  partsAround,
  type Seen,
  seenLike,
  textsAround,
  textsOf,
  wordsAbout,
  wordsBeside,
} from "./seenControls.page.ts";

export interface Meant {
  seen: Seen;
  /** The page by then. Without it, nothing has to be as it was. */
  before?: PageReading;
  /** As refusals call it, and what has shown it. */
  name: string;
  view: "snapshot" | "picture";
}

interface Look {
  elements: Seen[];
  beside: string;
  /** Since then, and the dialog of that. */
  pressed: Element[];
  pressedIn: Element | null;
}

const MOST_TOLD = 300;
const NAMED = "call it again with a text in `beside` that only its row has";

/**
 * Which "Accept" is pressed in a list that has changed? The agent saw #17 Mia, #18 Tom and #19 Mia, and means the first.
 * - A button's row is the box around it that stands among others like it.
 * - It is known by all that only it said: the one row that says "#17" now is meant, wherever it stands.
 * - What is around that, such as an item's order, is known by its title; a question by all that it says.
 * - Where several said just the same, the row has to be where it was, and none of them may have come or gone.
 * - A text in `beside` that only one row says, and said, is enough, whatever else has changed there.
 * Otherwise none is pressed. The refusal tells what stands there now, so that the agent can name it without a new look.
 */
export function recognise(meant: Meant, look: Look): Seen {
  const { seen, name, view } = meant;
  const [now, names] = [readPage(), namesIn(look.beside, (seen.row ?? seen.rows[0])?.place)];
  const isThere = seen.element.isConnected;
  // Whoever uses what is hidden by now says so.
  if (isThere && !now.spans.has(seen.element)) return seen;
  const found = findAgain(now, names, meant, look);
  const refuse = (reason: string) =>
    refusal(`${name} ${reason}, and nothing was done; if it is what you mean, ${NAMED}; otherwise take a new ${view}`);
  if (!isThere && !found) throw refuse("is gone");
  const label = labelOf(controlOf((found ?? seen).element));
  // Of a box, a message may be a label, too.
  const isSame = label === seen.label || (seen.element.matches(BOX) && label.includes(seen.label));
  // Many a picture changes as the pointer comes. It mustn't be that of another control.
  const isNews = !label.startsWith("<") || look.elements.some((it) => it.label === label);
  if (label && !isSame && isNews && !says(label, names)) throw refuse(`is now ${JSON.stringify(nameOf(seen.element))}`);
  if (found) return found;
  const words = seen.rows.length > 0 ? wordsBeside([seen.element], textsAround(seen, now), now) : wordsAbout(seen, now);
  throw refuse(`now stands beside ${JSON.stringify(words.slice(0, MOST_TOLD))}`);
}

function findAgain(now: PageReading, names: RegExp[], meant: Meant, look: Look) {
  const { seen, before = now, view } = meant;
  const { elements: all, pressed, pressedIn } = look;
  // What the agent has pressed, such as a choice, may say something else by now, and so may the calendar around its "Next".
  const mayDiffer = new Set(pressed.flatMap((it) => (it.contains(seen.element) ? [] : textsIn(it, before))));
  const titles = seen.titles.filter((it) => it !== pressedIn);
  const marks = marksOf({ ...seen, titles }, before).map((texts) => texts.filter((it) => !mayDiffer.has(it)));
  const lost = (texts: ReadText[], there: ReadText[] = []) =>
    lacking(texts, there).filter((it) => !isHidden(it, now)).length;
  const isSame = (it: Seen, reading: PageReading) =>
    partsAround(it, reading).every((there, index) => lost(marks[index] ?? [], there) === 0);
  const lostOfRow = ({ row }: Seen) =>
    seen.row && row ? lost(textsOf(seen.row.box, before), textsOf(row.box, now)) : 0;

  const isThere = seen.element.isConnected;
  const isNamed = (it: Seen, reading: PageReading) => names.length === 0 || says(wordsAbout(it, reading), names);
  const hasStayed = !seen.row || seen.element.matches(VALUE_FIELD) || seen.row.count === likeIn(seen.row).length;
  if (isThere && hasStayed && isSame(seen, now) && lostOfRow(seen) === 0 && isNamed(seen, now)) return seen;

  const others = findAll(seen.element.localName).filter((it) => it !== seen.element && kindOf(it) === seen.kind);
  const likes = [isThere ? seen : [], others.flatMap((it) => seenLike(seen, it, now))].flat();
  const named = likes.filter((it) => isNamed(it, now));
  const kin = all.filter((it) => it.kind === seen.kind);
  const namedThen = kin.filter((it) => isNamed(it, before));
  const areInOneRow = ([first, ...more]: Seen[]) => more.every((it) => it.row && it.row.box === first?.row?.box);
  // A row may have several fields without a name.
  const inRow = kin.filter((it) => it === seen || areInOneRow([it, seen]));
  const oneOf = (found: Seen[]) => {
    if (found.includes(seen)) return seen;
    const hasMoved = view === "snapshot" && found.length === inRow.length && areInOneRow(found);
    return hasMoved ? found[inRow.indexOf(seen)] : undefined;
  };
  // A customer may have two orders, of which one has left the list.
  const isNameEnough = names.length > 0 && named.length > 0 && areInOneRow(named) && areInOneRow(namedThen);
  if (isNameEnough && (!isThere || named.includes(seen) || namedThen.includes(seen))) return oneOf(named);

  const same = named.filter((it) => isSame(it, now));
  const least = Math.min(...same.map(lostOfRow));
  const found = oneOf(same.filter((it) => lostOfRow(it) === least));
  // Of those that say just the same, it has to be where it was, and none may have come or gone.
  const hasTwin = kin.some((it) => !inRow.includes(it) && isSame(it, before));
  return (found === seen && hasStayed) || !hasTwin ? found : undefined;
}

/** Those of the first that aren't among the others. Pages write a number in their own way once its field is left. */
const lacking = (texts: ReadText[], others: ReadText[]) =>
  texts.filter(
    ({ text, kind }) => !others.some((it) => it.text === text || (kind === "value" && isSameText(it.text, text))),
  );

/** Much is so only while the pointer is elsewhere. */
const isHidden = ({ source, text }: ReadText, { texts }: PageReading) =>
  source.isConnected && source.textContent?.trim() === text && !texts.some((it) => it.source === source);
