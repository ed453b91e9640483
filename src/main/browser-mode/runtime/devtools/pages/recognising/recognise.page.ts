import { BOX, controlOf, controlsOnPage } from "../reading/controlsOnPage.page.ts";
import { labelOf, nameOf } from "../reading/elementNames.page.ts";
import { isSameText } from "../reading/fieldValues.page.ts";
import { type PageReading, type ReadText, readPage, textsIn, wordsOf } from "../reading/readPage.page.ts";
import { refusal } from "../reading/refusal.page.ts";
import { namesIn, says } from "./namedTexts.page.ts";
import { isItem, ownTexts, type Seen, seenAmong, textsAround, wordsAbout, wordsBeside } from "./seenControls.page.ts";

export interface Meant {
  seen: Seen;
  /** The page by then. Without it, nothing has to be as it was. */
  before?: PageReading;
  /** As refusals call it, and what has shown it. */
  name: string;
  view: "snapshot" | "picture";
}

const MOST_TOLD = 300;
const NAMED = "call it again with a text in `beside` that only its row has";

/**
 * Which "Accept" is pressed in a list that has changed? The agent saw #17 Mia, #18 Tom and #19 Mia, and means the first.
 * - Only its row said "#17". While it still says so, it is meant, whatever else has changed there.
 * - `beside` names the row that is meant, wherever it stands by now, if one alone says that text and did.
 * - When the page has drawn the list anew, the only one is meant that says "#17".
 * - Where nothing tells a row from others, it has to be where it was, and say and show the same.
 * Otherwise none. The refusal tells what stands there now, so that the agent can name it without a new look.
 */
export function recognise(meant: Meant, look: { elements: Seen[]; beside: string; pressed: Element[] }): Seen {
  const { seen, name, view } = meant;
  const [now, names] = [readPage(), namesIn(look.beside, seen.place)];
  const isThere = seen.element.isConnected;
  // Whoever uses what is hidden by now says so.
  if (isThere && !now.spans.has(seen.element)) return seen;
  const found = findAgain(now, names, meant, look.elements, look.pressed);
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
  const words = seen.row ? wordsBeside(seen, now) : wordsAbout(seen, now);
  throw refuse(`now stands beside ${JSON.stringify(words.slice(0, MOST_TOLD))}`);
}

function findAgain(now: PageReading, names: RegExp[], { seen, before = now }: Meant, all: Seen[], pressed: Element[]) {
  const isThere = seen.element.isConnected;
  // What the agent has pressed, such as a choice, may say something else by now.
  const mayDiffer = new Set(pressed.flatMap((it) => (it.contains(seen.element) ? [] : textsIn(it, before))));
  const own = ownTexts(seen, before).filter((it) => !mayDiffer.has(it));
  const said = own.length > 0 ? own : textsAround(seen, before).filter((it) => !mayDiffer.has(it));
  const hasTwin = () => likesOf(seen, all).some((it) => lacking(said, textsAround(it, before)).length === 0);
  /** It says all of that. Or only less, such as without a tooltip: another row would say something new. */
  const isSame = (it: Seen) => {
    if ((it !== seen || !showsTheSame(seen, before)) && hasTwin()) return false;
    const lost = lacking(said, textsAround(it, now)).filter((text) => !isHidden(text, now));
    const isLess = () => lacking(textsAround(it, now), textsAround(seen, before)).length === 0;
    // Beside the only button of its name, a total may change, but not its title, nor what another line says by now.
    const line = !seen.place && seen.row && !isItem(seen.row, now) ? seen.row : undefined;
    const mayChange = (text: ReadText) =>
      line && textsIn(line, before).indexOf(text) > 0 && lacking([text], textsIn(seen.list ?? line, now)).length > 0;
    const isLeft = it === seen && lost.length < said.length;
    return lost.length === 0 || (isLeft && (isLess() || lost.every(mayChange)));
  };
  if (isThere && names.length === 0) return isSame(seen) ? seen : undefined;

  const namesakes = controlsOnPage().filter((it) => labelOf(it) === seen.label);
  const rows = [isThere ? seen : [], likesOf(seen, seenAmong(namesakes, now))].flat();
  const isNamed = (it: Seen, reading: PageReading) => says(wordsAbout(it, reading), names);
  // A form may have a row for each field. What it is for stands elsewhere.
  const isInForm = (it: Seen) => it.row && !it.place && says(wordsOf(now.texts), names) && isSame(it);
  const named = rows.filter((it) => names.length === 0 || isNamed(it, now) || isInForm(it));
  // A customer may have two orders, of which one has left the list.
  const namedThen = [seen, ...likesOf(seen, all)].filter((it) => isNamed(it, before));
  const isNameEnough = names.length > 0 && named.length === 1 && namedThen.length <= 1;
  const found = isNameEnough ? named : named.filter(isSame);
  if (found.includes(seen)) return seen;
  const mayHaveMoved = !isThere || (isNameEnough && namedThen.includes(seen));
  return mayHaveMoved && found.length === 1 ? found[0] : undefined;
}

/** Those of the first that aren't among the others. Pages write a number in their own way once its field is left. */
const lacking = (texts: ReadText[], others: ReadText[]) =>
  texts.filter(
    ({ text, kind }) => !others.some((it) => it.text === text || (kind === "value" && isSameText(it.text, text))),
  );

/** Much is so only while the pointer is elsewhere. */
const isHidden = ({ source, text }: ReadText, { texts }: PageReading) =>
  source.isConnected && source.textContent?.trim() === text && !texts.some((it) => it.source === source);

const showsTheSame = ({ row }: Seen, { spans }: PageReading) =>
  [...(row?.querySelectorAll("img") ?? [])].every((it) => spans.get(it)?.src === it.getAttribute("src"));

/** A button above a list, for all that is ticked there, is none of those in its rows. */
const likesOf = ({ element, label, row }: Seen, all: Seen[]) =>
  all.filter((it) => it.element !== controlOf(element) && it.label === label && !it.row === !row);
