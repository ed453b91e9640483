import { CAPTURING_ATTRIBUTE, PAGE_ID_ATTRIBUTE } from "@korvane/protocol";
import { aimAt, freePointOf, innermostAt } from "../reading/aiming.page.ts";
import { hasSize, OPENS_LIST } from "../reading/controlsOnPage.page.ts";
import cornerOf from "../reading/cornerOf.page.ts";
import { selectLetters } from "../reading/editorLines.page.ts";
import { stateOf } from "../reading/elementState.page.ts";
import { isSameText, shownTextOf, tellOptions } from "../reading/fieldValues.page.ts";
import type { Point, SeenThingAnswer } from "../reading/pageAnswers.ts";
import { FRAME, type PageActions, type SeenPoint } from "../reading/pageScriptTerms.ts";
import { readPage } from "../reading/readPage.page.ts";
import { refusal } from "../reading/refusal.page.ts";
import { findCuttingBoxes, middleOfWindow, noteWheelBoxes, scrollByScreen } from "../reading/scrolling.page.ts";
import { tellFrames } from "../reading/tellFrames.page.ts";
import { textOf } from "../reading/textOf.page.ts";
import { focusedElement, followTyping, personHasTyped, takeFocusOver } from "../reading/whoTyped.page.ts";
import { LastLook } from "../recognising/LastLook.page.ts";
import delay from "./delay.page.ts";
import { filledFields, noteChoice, otherTakenByEnter, requireChosen, requireKept, sends } from "./filledFields.page.ts";
import { endGuard, guardInput } from "./inputGuard.page.ts";
import { leaveField, leaveMenu } from "./leaveMenu.page.ts";
import { pressByScript } from "./pressByScript.page.ts";
import { hasFocus, LOCKED, prepareField, readField, takeFocus } from "./typing.page.ts";

/** Some editors look ten times a second for what is written and selected in them. */
const HEARING_MS = 120;

export default {
  pressByScript,

  setPageIdentity(pageId) {
    const mark = () => {
      if (!document.documentElement) return;
      document.documentElement.setAttribute(PAGE_ID_ATTRIBUTE, pageId);
      observer.disconnect();
    };
    // A document that has only just arrived has no root yet.
    const observer = new MutationObserver(mark);
    observer.observe(document, { childList: true });
    mark();
  },

  holdsTypedText: personHasTyped,

  holdsAgentsTexts() {
    const texts = [...filledFields()];
    return (
      texts.length > 0 && texts.every(([field, text]) => field.isConnected && isSameText(shownTextOf(field), text))
    );
  },

  leaveField,

  openHere(point, isFilledIn) {
    const hit = innermostAt(point);
    const link = hit?.closest<HTMLAnchorElement>("a[target=_blank i]");
    // What the person or the agent has written here would go with the page, and many a frame may not lead the one around it.
    if (link && window === top && !personHasTyped() && !isFilledIn) link.target = "_self";
    return { url: link?.href, inFrame: inFrameAt(point), hasKeyboard: document.hasFocus() };
  },

  describeTarget(target): SeenThingAnswer {
    const { latest } = LastLook;
    const element = "x" in target ? innermostAt(target) : latest?.seen(target.elementIndex)?.element;
    if (element?.matches("input[type=file]")) return { takesFile: true };
    if (latest) latest.beside = target.beside ?? "";
    if ("x" in target) findAtPoint(target);
    else lookOf(target.elementIndex).find(target.elementIndex, target.isPress);
    const told = LastLook.latest?.tellFound() ?? { name: "", beside: "" };
    return "x" in target ? { ...told, inFrame: inFrameAt(target) } : told;
  },

  async aimAtElement(index) {
    const element = lookOf(index).find(index, true);
    // The browser would draw its list beside the page. One that is always open would take what lies in its middle.
    if (element instanceof HTMLSelectElement) {
      throw refusal(`elementIndex ${index} takes a text, not a click; ${tellOptions(element)}`);
    }
    await leaveMenu(element);
    return aimAt(element, index);
  },

  findFrame: (index) => lookOf(index).find(index, true),
  seenElement: (index) => LastLook.latest?.seen(index)?.element,
  middleOfWindow,

  frameAt(point) {
    const frame = innermostAt(point);
    LastLook.latest?.requireAimedAt(frame, false);
    return frame;
  },

  aimAtPoint(point) {
    findAtPoint(point);
  },

  guardPress() {
    takeFocusOver();
    guardInput((target, isClick) => {
      LastLook.latest?.requireAimedAt(target, isClick);
      if (!(target instanceof Element)) return;
      if (!isClick && sends(target)) requireChosen();
      if (!isClick) return noteChoice(target);
      // The press has left the fields by now, and the page may have written their texts anew.
      if (!sends(target)) return;
      requireKept();
      filledFields().clear();
    });
  },

  followed: (point) => LastLook.latest?.followed(point) ?? point,

  async guardKeys() {
    // Some pages move the cursor a moment after the focus has come.
    await drawn();
    // Many fields for numbers let through no other key, and so not the one that selects the old text.
    // Not by the field's own `select`: a page may have put its choice of a suggestion there, as OpenCart does.
    if (hasFocus(filledField(), focusedElement())) document.execCommand("selectAll");
    guardInput((target) => requireFocus(filledField(), target));
  },

  async guardEnter() {
    const other = await otherTakenByEnter(filledField());
    takeFocusOver();
    const filled = filledField();
    guardInput((target, isClick) => {
      // On the form's button, by the browser.
      if (isClick) return;
      requireFocus(filled, target);
      if (other) throw refusal(`it would take ${JSON.stringify(other)}; take a new snapshot, and choose there`);
      LastLook.latest?.requireNamed();
      requireKept(filled);
      if (filled) filledFields().delete(filled);
    });
  },

  endInput() {
    followTyping().isAgents = false;
    return { refusal: endGuard() };
  },

  async prepareField(index, text, isPress) {
    const look = lookOf(index);
    const element = look.find(index, isPress);
    const unread = followTyping().unread.delete(element) ? stateOf(element, "").value : undefined;
    takeFocusOver();
    try {
      // Most lists close as it goes. Others keep it.
      const field = (await takeFocus(element)) ?? (await leaveMenu(element).then(() => takeFocus(element)));
      if (!field || element.matches(LOCKED)) {
        const advice = element.matches(OPENS_LIST) ? "; click it, then its option" : "";
        throw refusal(`elementIndex ${index} is not editable${advice}`);
      }
      const prepared = prepareField(field, index, text);
      look.filled = field;
      return { ...prepared, unread };
    } catch (refused) {
      followTyping().isAgents = false;
      throw refused;
    }
  },

  lendFocus: takeFocusOver,

  returnFocus() {
    const typing = followTyping();
    typing.isAgents = false;
    if (personHasTyped()) typing.goBack?.();
  },

  async selectChange(change) {
    const { filled } = LastLook.latest ?? {};
    // An editor may still draw what came before, and set the cursor. Then it has to hear of this.
    await delay(HEARING_MS);
    if (filled) selectLetters(filled, change);
    await delay(HEARING_MS);
  },

  async readPreparedField(expected) {
    followTyping().isAgents = false;
    const content = await readField(filledField, expected);
    const filled = filledField();
    if (filled && content.value !== undefined) filledFields().set(filled, content.value);
    if (filled) LastLook.latest?.noteFilled(filled);
    return content;
  },

  markCapturing(isCapturing, isWholePage) {
    document.documentElement?.toggleAttribute(CAPTURING_ATTRIBUTE, isCapturing);
    if (isCapturing) (LastLook.latest ?? new LastLook([])).takePicture(isWholePage);
    return devicePixelRatio;
  },

  // Instant even where the page asks for smooth scrolling: the next snapshot must not measure a moving page.
  scrollToElement(index) {
    const element = LastLook.latest?.seen(index)?.element;
    element?.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
    return element && freePointOf(element);
  },

  scrollWindow(deltaX, deltaY) {
    scrollBy({ left: deltaX, top: deltaY, behavior: "instant" });
  },

  scrollByScreen: (direction) => scrollByScreen(direction) || (middleOfWindow()?.matches(FRAME) ? undefined : false),

  findCuttingBoxes,
  noteWheelBoxes,

  visibleText(maxLength) {
    followTyping();
    const reading = readPage();
    const frames = [...reading.spans.keys()].filter(
      (it) =>
        it.matches(FRAME) && hasSize(it) && it.checkVisibility({ opacityProperty: true, visibilityProperty: true }),
    );
    const text = document.body ? textOf(document.body, "page", reading, frames) : "";
    return { url: location.href, text: text.slice(0, maxLength ?? undefined), frames: tellFrames(frames) };
  },
} satisfies PageActions;

/** Some pages draw a field anew at each letter, with its text, and give the new one the focus. */
function filledField(): Element | undefined {
  const { latest } = LastLook;
  const focused = focusedElement();
  if (!latest?.filled || latest.filled.isConnected || !focused) return latest?.filled;
  if (isSameText(shownTextOf(focused), shownTextOf(latest.filled))) latest.filled = focused;
  return latest.filled;
}

function requireFocus(field: Element | undefined, focused: EventTarget | null): void {
  if (!hasFocus(field, focused)) throw refusal("the focus has gone on");
}

async function drawn(): Promise<void> {
  await new Promise((done) => [requestAnimationFrame(done), setTimeout(done, 200)]);
  // The longest that any is known to wait. Timers of the same length keep their order.
  await delay(10);
}

/** Without a look at the page there is nothing to compare. */
function findAtPoint({ seenUrl, ...point }: SeenPoint): Element | undefined {
  if (!LastLook.latest && seenUrl) throw refusal(`${seenUrl} has been loaded anew; take a new picture`);
  return (LastLook.latest ?? new LastLook([])).findAt(point);
}

/** Where that point lies in the frame there, if one does. */
function inFrameAt(point: Point): Point | undefined {
  const frame = innermostAt(point);
  if (!frame?.matches(FRAME)) return undefined;
  const { x, y, scale } = cornerOf(frame as HTMLElement);
  return { x: (point.x - x) / scale, y: (point.y - y) / scale };
}

function lookOf(index: number): LastLook {
  if (!LastLook.latest) throw refusal(`elementIndex ${index} not found`);
  return LastLook.latest;
}
