import type { ClickableElement, ElementState } from "@korvane/protocol";
import { ROWS } from "#shared/cellsByRow.page.ts";
import { ancestorsOf, closestShown, findAll, holds, isText } from "#shared/shownTree.page.ts";
import { freePointOf, innermostAt, OFTEN_UNSEEN, reaches, shownPartOf } from "../reading/aiming.page.ts";
import { centreOf } from "../reading/centreOf.page.ts";
import {
  CHOICES,
  controlsOnPage,
  dialogInFront,
  isBehind,
  isEditor,
  OPTION,
  openerOfList,
  showsHand,
} from "../reading/controlsOnPage.page.ts";
import { MAX_NAME_LENGTH, nameOf } from "../reading/elementNames.page.ts";
import { stateOf } from "../reading/elementState.page.ts";
import type { LookAnswer, Screen } from "../reading/pageAnswers.ts";
import { ELEMENT_INDEX_ATTRIBUTE, FRAME } from "../reading/pageScriptTerms.ts";
import { takePassed } from "../reading/passingTexts.page.ts";
import { type PageReading, readPage } from "../reading/readPage.page.ts";
import { roleOf } from "../reading/roleOf.page.ts";
import { canComeIn, liesBeside, noteScreen, screenNow, screensLeft } from "../reading/scrolling.page.ts";
import { tellFrames } from "../reading/tellFrames.page.ts";
import { startOf, textOf } from "../reading/textOf.page.ts";
import { LastLook } from "../recognising/LastLook.page.ts";
import { wordsBeside } from "../recognising/seenControls.page.ts";
import { noteRead } from "./filledFields.page.ts";

const MAX_ELEMENTS = 300;
const MOST_BESIDE = 200;
/** Of all long texts in fields. Whoever adds a sentence to a product's description types all of it anew. */
const MAX_TEXT_LENGTH = 20_000;
const SUBMITS = 'button:not([type="button" i], [type="reset" i]), input[type="submit" i]';
const BUTTONS = 'button, input:is([type="submit" i], [type="button" i], [type="reset" i], [type="image" i])';

/** Marks what a user could click on the screen now, or beside it, so that later actions can name it by its index. */
export default function snapshotClickableElements(first: number, screen?: Screen): LookAnswer {
  noteScreen(screen);
  for (const element of findAll(`[${ELEMENT_INDEX_ATTRIBUTE}]`)) element.removeAttribute(ELEMENT_INDEX_ATTRIBUTE);
  const reading = readPage();
  const opener = openerOfList();
  const dialog = dialogInFront(opener);
  const controls = controlsOnPage();
  const isControl = new Set(controls);
  const onScreen = [...reading.spans.keys()].filter(
    (it) => (isControl.has(it) || showsHand(it)) && isOnScreen(it) && (!isBehind(it, dialog) || freePointOf(it)),
  );
  // What comes free only by a click mustn't take the place of what already is.
  const hasRoom = onScreen.length <= MAX_ELEMENTS;
  const reachable = onScreen.filter((it, index) => canBeUsed(it, hasRoom) && !leadsWhere(it, onScreen[index - 1]));
  const isTooMuch = reachable.length > MAX_ELEMENTS;
  const visible = (isTooMuch ? reachable.filter((it) => !liesBeside(it.getBoundingClientRect())) : reachable).slice(
    0,
    MAX_ELEMENTS,
  );
  const shownMeanwhile = takePassed(reading);
  const look = new LastLook(visible, reading, first, controls);
  noteRead(visible);
  const names = look.elements.map(({ element }) => nameOf(element));
  const elements = look.elements.map((seen, index): ClickableElement => {
    const { element, row, place } = seen;
    const name = names[index] ?? "";
    const isShared = name === "" || names.indexOf(name) !== names.lastIndexOf(name);
    // A table's row is one line of the text, and what else stands in the same box comes right after.
    const isTold = row?.matches(ROWS) || row === look.elements[index - 1]?.row;
    const beside = isShared && row && place && !isTold ? wordsBeside(seen, reading) : "";
    return {
      index: first + index,
      role: roleOf(element),
      name,
      ...stateOf(element, name),
      ...centreOf(shownPartOf(element).getBoundingClientRect()),
      row: startOf(beside, MOST_BESIDE) || undefined,
      ...formOf(element, opener),
    };
  });
  shareRoom(elements.filter(({ value = "" }) => value.length > MAX_NAME_LENGTH));
  // Marked last: a write between two measurements could make the browser lay the page out again each time.
  for (const [index, element] of visible.entries()) {
    // Many editors would save the mark with their text, and those of a whole page with all that stands in its frame.
    const isSaved = element.parentElement?.isContentEditable || (first > 0 && !element.matches(FRAME));
    if (!isSaved) element.setAttribute(ELEMENT_INDEX_ATTRIBUTE, String(first + index));
  }
  return {
    url: location.href,
    title: document.title,
    // A page that only begins has no body.
    text: document.body ? textOf(document.body, "screen", withoutCovered(reading, dialog), visible, first) : "",
    elements,
    frames: tellFrames(visible, first),
    screensBelow: screensLeft(1) || undefined,
    shownMeanwhile: shownMeanwhile || undefined,
    stillLoading: document.readyState === "loading" || undefined,
  };
}

/** Without what a dialog and its dark sheet lie over. A message may lie over both. */
function withoutCovered(reading: PageReading, dialog: Element | undefined): PageReading {
  if (!dialog) return reading;
  const isCovered = (it: Element) =>
    isBehind(it, dialog) &&
    (!it.textContent.trim() || [...it.childNodes].some((node) => isText(node) && node.data.trim() !== "")) &&
    !holds(it, dialog) &&
    !holds(it, innermostAt(centreOf(it.getBoundingClientRect())) ?? dialog);
  return { ...reading, spans: new Map([...reading.spans].filter(([it]) => !isCovered(it))) };
}

/** Many tables link each cell of a row to the same page. A picture that comes first there says less than the name behind it. */
function leadsWhere(link: Element, before: Element | undefined): boolean {
  if (!(link instanceof HTMLAnchorElement && before instanceof HTMLAnchorElement)) return false;
  const isSame = link.href === before.href && roleOf(link) === "link" && before.textContent.trim() !== "";
  return isSame && link.closest(ROWS) !== null && link.closest(ROWS) === before.closest(ROWS);
}

function isOnScreen(element: Element): boolean {
  const shown = shownPartOf(element);
  const box = shown.getBoundingClientRect();
  const { top, bottom } = screenNow();
  if (box.width <= 1 || box.height <= 1 || box.bottom <= top || box.top >= bottom) return false;
  if (liesBeside(box) && !canComeIn(shown, box)) return false;
  return getComputedStyle(shown).visibility !== "hidden";
}

function canBeUsed(element: Element, hasRoom: boolean): boolean {
  if (!element.checkVisibility()) {
    const shown = shownPartOf(element);
    const { x, y } = centreOf(shown.getBoundingClientRect());
    const hits = document.elementsFromPoint(x, y);
    // Layui lays copies over the columns that stay in place.
    return !hits.includes(shown) || shown.contains(hits[0] ?? null);
  }
  if (Number(getComputedStyle(element).opacity || 1) !== 0) return true;
  return element.matches(OFTEN_UNSEEN) && (freePointOf(element) !== undefined || (hasRoom && comesFree(element)));
}

/** By a click, which scrolls there: from under a column that stays in place, or from the side, where its row goes on. */
function comesFree(element: Element): boolean {
  const shown = shownPartOf(element);
  const box = shown.getBoundingClientRect();
  const { x, y } = centreOf(box);
  const middle = innerWidth / 2;
  const row = ancestorsOf(shown).find((it) => {
    const { left, right } = it.getBoundingClientRect();
    return left <= middle && right > middle;
  });
  const hits = document.elementsFromPoint(x, y);
  if (hits.some((hit) => row?.contains(hit))) {
    const over = hits.filter((hit) => getComputedStyle(hit).position === "sticky" && !hit.contains(element));
    return reaches(hits.find((hit) => !over.some((it) => it.contains(hit))) ?? null, element);
  }
  // A dialog may lie over all of it.
  return canComeIn(shown, box) && row?.contains(document.elementFromPoint(middle, y)) === true;
}

/** What the shorter texts don't need is left for the longer ones. */
function shareRoom(states: ElementState[]): void {
  const lengthOf = ({ value = "" }: ElementState) => value.length;
  let room = MAX_TEXT_LENGTH;
  for (const [place, state] of states.sort((one, other) => lengthOf(one) - lengthOf(other)).entries()) {
    state.value = startOf(state.value ?? "", Math.max(MAX_NAME_LENGTH, Math.floor(room / (states.length - place))));
    room -= lengthOf(state);
  }
}

function formOf(element: Element, opener: Element | undefined): Pick<ClickableElement, "form" | "submits"> {
  const isButton = element.matches(BUTTONS) && !element.matches(CHOICES);
  if (!isButton && !isEditor(element) && !element.matches(`input, textarea, ${CHOICES}`)) return {};
  // The list of a form's field may hang anywhere on the page, and an editor may be all of a frame.
  const around = element.matches(OPTION) ? opener : element === document.body && frameElement;
  const field = around || element;
  const owner = (field as Partial<HTMLInputElement>).form ?? (closestShown(field, "form") as HTMLFormElement | null);
  if (!owner) return {};
  // Many have one that nobody sees, for the Enter key.
  const sender = [...owner.elements].find((it) => it.matches(SUBMITS) && it.checkVisibility());
  const form = (sender && nameOf(sender)) || String(findAll("form", owner.ownerDocument).indexOf(owner));
  if (!isButton) return { form };
  return element === sender ? { submits: form } : {};
}
