import type { ClickableElement, ElementState } from "@korvane/protocol";
import { ROWS } from "#shared/cellsByRow.page.ts";
import { closestShown, findAll, holds, isText } from "#shared/shownTree.page.ts";
import { centreOf, freePointOf, innermostAt, shownPartOf } from "../reading/aiming.page.ts";
import {
  controlsOnPage,
  dialogInFront,
  isBehind,
  isChoice,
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
import { textsAround, wordsBeside } from "../recognising/seenControls.page.ts";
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
  const isControl = new Set(controlsOnPage());
  const isUsable = (it: Element) =>
    (isControl.has(it) || showsHand(it)) && isOnScreen(it) && (!isBehind(it, dialog) || freePointOf(it));
  const onScreen = upperOf([...reading.spans.keys()].filter(isUsable));
  const reachable = onScreen.filter((it, index) => !leadsWhere(it, onScreen[index - 1]));
  const isLeftOut = (it: Element) => reachable.length > MAX_ELEMENTS && liesBeside(it.getBoundingClientRect());
  const visible = reachable.filter((it) => !isLeftOut(it)).slice(0, MAX_ELEMENTS);
  const shownMeanwhile = takePassed(reading);
  const look = new LastLook(visible, reading, first);
  noteRead(visible);
  const names = look.elements.map(({ element }) => nameOf(element));
  const elements = look.elements.map((seen, index): ClickableElement => {
    const {
      element,
      rows: [row],
    } = seen;
    const name = names[index] ?? "";
    const isShared = name === "" || names.indexOf(name) !== names.lastIndexOf(name);
    // A table's row is one line of the text, and what else stands in the same box comes right after.
    const isTold = row?.box.matches(ROWS) || row?.box === look.elements[index - 1]?.rows[0]?.box;
    const beside = isShared && row && !isTold ? wordsBeside([element], textsAround(seen, reading), reading) : "";
    return {
      index: first + index,
      role: roleOf(element),
      name,
      ...stateOf(element, name),
      ...placeOf(element),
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

/** Without what a dialog and its dark sheet lie over. A message may lie over both, and many a popover comes without a sheet. */
function withoutCovered(reading: PageReading, dialog: Element | undefined): PageReading {
  if (!dialog) return reading;
  const touches = (one: Element, other: Element) => holds(one, other) || holds(other, one);
  const isCovered = (it: Element) =>
    isBehind(it, dialog) &&
    (!it.textContent.trim() || [...it.childNodes].some((node) => isText(node) && node.data.trim() !== "")) &&
    !holds(it, dialog) &&
    !touches(innermostAt(centreOf(it.getBoundingClientRect())) ?? dialog, it);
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
  const { visibility, opacity, pointerEvents } = getComputedStyle(shown);
  // Pages draw their own fields, and lay the clear real one over them. In a closed menu, it lets the pointer through.
  return visibility !== "hidden" && (opacity !== "0" || (shown.matches("input, select") && pointerEvents !== "none"));
}

const placeOf = (element: Element) => centreOf(shownPartOf(element).getBoundingClientRect());

/** Of several in the very same place, people press the one on top. Layui lays copies over the columns that stay in place. */
function upperOf(controls: Element[]): Element[] {
  const places = Map.groupBy(controls, (it) => JSON.stringify(placeOf(it)));
  const isUpper = (it: Element, _: number, same: Element[]) =>
    same.length === 1 || freePointOf(it) || !same.some(freePointOf);
  return [...places.values()].flatMap((same) => same.filter(isUpper));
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
  const isButton = element.matches(BUTTONS) && !isChoice(element);
  if (!isButton && !isEditor(element) && !element.matches("input, textarea") && !isChoice(element)) return {};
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
