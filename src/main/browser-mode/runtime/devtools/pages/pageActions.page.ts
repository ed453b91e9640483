/*
 * Runs inside the page and does there what an agent asks: finds the target of a click or a text,
 * fills fields, judges whether the next input would miss, and scrolls. Most of the input steps
 * share `Sight.latest`, so a look at the page has to come before them; without one, an index is
 * refused. Filling takes two calls, `prepareField` and then `readPreparedField`, and an Enter is
 * judged by the same last field in `filled`. `filledTexts` keeps, across these calls, which fields
 * hold the agent's text.
 */
import { CAPTURING_ATTRIBUTE, PAGE_ID_ATTRIBUTE } from "@korvane/protocol";
import { aimAt, innermostAt } from "./aiming.page.ts";
import { centreOf } from "./centreOf.page.ts";
import { shownTextOf } from "./fieldValues.page.ts";
import { endGuard, missesNext } from "./missesNext.page.ts";
import { ELEMENT_INDEX_ATTRIBUTE, type PageActions, type Point, type SeenPoint } from "./pageScriptTerms.ts";
import { pressByScript } from "./pressByScript.page.ts";
import { refusal } from "./refusal.page.ts";
import { filledTexts, requireRead, rewrittenFields, tellRewritten } from "./rewrittenFields.page.ts";
import { namesIn, Sight, sends } from "./Sight.page.ts";
import { findCuttingBoxes, noteWheelBoxes, scrollByScreen } from "./scrolling.page.ts";
import { textOf } from "./textOf.page.ts";
import { hasFocus, prepareField, readField } from "./typing.page.ts";
import { SLOW_MS, Watch } from "./Watch.page.ts";
import { followTyping, noteAgentTyping, personHasTyped } from "./whoTyped.page.ts";

/** Before anybody is asked. What renews itself ever so slowly has changed twice by then. */
const LOOK_MS = 2 * SLOW_MS;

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
    // Has to come after `observe`: the other way round, the disconnect would come too early, and
    // the observer would stay on although the root is marked.
    mark();
  },

  holdsTypedText: personHasTyped,

  // Takes the focus only from a field that is among the agent's filled ones, so a person typing in
  // another field keeps the keyboard.
  leaveField() {
    const { activeElement } = document;
    const isAgents = [...filledTexts().keys()].some((field) => hasFocus(field, activeElement));
    if (isAgents && activeElement instanceof HTMLElement) activeElement.blur();
  },

  opensTabAt({ x, y }) {
    const link = document.elementFromPoint(x, y)?.closest<HTMLAnchorElement>("a[href]");
    // The link's own target goes first, and an empty one falls back to the page's base. A link
    // without a target on a page with `<base target="_blank">` therefore counts as opening a tab.
    const target = link?.target || document.querySelector<HTMLBaseElement>("base[target]")?.target;
    return Boolean(link) && target?.toLowerCase() === "_blank" && !link?.relList.contains("opener");
  },

  async describeTarget(target) {
    // A `beside` in which `namesIn` finds nothing counts as none given. It is stored together with
    // the step before the search, and `tellPressed`, `noteAnswer` and `tellRewritten` read that
    // step later.
    const beside = namesIn(target.beside).length > 0 ? target.beside?.trim() : "";
    if (Sight.latest) Object.assign(Sight.latest, { step: target.step, beside });
    const used =
      "x" in target
        ? await findAtPoint(target, LOOK_MS)
        : await sightOf(target.elementIndex).find(target.elementIndex, target.isPress, LOOK_MS);
    // A field that is only to be filled, and not pressed, is exempt from this check.
    if ("x" in target || target.isPress) requireRead(target.step, used);
    const found = Sight.latest?.tellFound() ?? { name: "", beside: "" };
    return "x" in target && liesInFrame(target) ? { ...found, isFrame: true } : found;
  },

  async aimAtElement(index) {
    const element = await sightOf(index).find(index, true);
    // A file input is answered before any aiming, so no point to click is ever given for it.
    return takesFile(element) ? { takesFile: true } : aimAt(element, index);
  },

  async aimAtPoint(point) {
    await findAtPoint(point);
  },

  endGuard,

  missesNextPress: async () => ({
    hasMissed: await missesNext("press", (target) => Sight.latest?.isAimedAt(target) ?? true),
  }),

  // Without a look at the page, the point comes back as it was given.
  tellPressed(point) {
    return { ...(Sight.latest?.followed(point) ?? point), rewritten: tellRewritten(Sight.latest?.step) };
  },

  async missesNextRelease() {
    // What has emptied itself may have been sent already.
    const isRewritten = rewrittenFields().some(([field]) => shownTextOf(field));
    // A release is held back where it would send while a rewritten field still shows text, or
    // where the row is another one. If the rewritten field is empty by now, a button that sends
    // gets its release.
    const hits = (target: EventTarget | null) => !(isRewritten && sends(target)) && !Sight.latest?.hasOtherRow();
    // `changedBeside` is read after the await in this literal, so it tells the state once the
    // release has been judged.
    return { hasMissed: await missesNext("release", hits), changedBeside: Sight.latest?.changedBeside };
  },

  pointOfFilled() {
    const field = [...filledTexts().keys()].at(-1);
    return field && centreOf(field.getBoundingClientRect());
  },

  async prepareField(index, text, isPress) {
    const sight = sightOf(index);
    const element = await sight.find(index, isPress);
    if (takesFile(element)) return { takesFile: true };
    // Switched on before the field is touched and left on after success, until `readPreparedField`
    // switches it off. Only a refusal ends it here.
    noteAgentTyping(true);
    try {
      // `field` is an element and is kept on the sight for the next call; the caller gets only the
      // rest.
      const { field, ...prepared } = prepareField(element, index, text);
      sight.filled.push(field);
      return prepared;
    } catch (refused) {
      noteAgentTyping(false);
      throw refused;
    }
  },

  async readPreparedField(expected) {
    const field = Sight.latest?.filled.at(-1);
    const content = await readField(field, expected);
    // What comes next sends this, and no longer what was sent before.
    for (const [other, { sentBy }] of filledTexts()) if (sentBy !== undefined) filledTexts().delete(other);
    // A secret comes without its value and is not noted here.
    if (field && content.value !== undefined) filledTexts().set(field, { text: content.value });
    noteAgentTyping(false);
    // Otherwise the page may have drawn another order there.
    if (content.isExpected && !Sight.latest?.hasGoneOn()) Sight.latest?.noteAnswer(false);
    Watch.beginAnew();
    return content;
  },

  noteAnswer() {
    Sight.latest?.noteAnswer(true);
    Watch.beginAnew();
    return tellRewritten(Sight.latest?.step);
  },

  tellRewritten: () => tellRewritten(Sight.latest?.step),

  watch() {
    followTyping();
    Watch.current.goOn();
  },

  async missesNextEnter() {
    const field = Sight.latest?.filled.at(-1);
    // Forgotten before the wait, so by the time the Enter arrives the field no longer counts as
    // filled.
    if (field) filledTexts().delete(field);
    const hasMissed = await missesNext("key", (target) => hasFocus(field, target) && !Sight.latest?.hasGoneOn());
    return { hasMissed, changedBeside: Sight.latest?.changedBeside };
  },

  markCapturing(isCapturing, isWholePage) {
    document.documentElement?.toggleAttribute(CAPTURING_ATTRIBUTE, isCapturing);
    // A picture may be taken before any look, so an empty sight stands in for the latest one.
    if (isCapturing) (Sight.latest ?? new Sight([])).takePicture(isWholePage ? "whole page" : "screen");
    return devicePixelRatio;
  },

  // Instant even where the page asks for smooth scrolling: the next snapshot must not measure a moving page.
  scrollToElement(index) {
    // An unknown index scrolls nothing, whereas `sightOf` throws when there has been no look.
    findMarked(index)?.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
  },

  scrollWindow(deltaX, deltaY) {
    scrollBy({ left: deltaX, top: deltaY, behavior: "instant" });
  },

  scrollByScreen,
  findCuttingBoxes,
  noteWheelBoxes,

  visibleText(maxLength) {
    followTyping();
    // Null has to become undefined: `slice(0, null)` would give an empty text, `slice(0,
    // undefined)` gives all of it.
    return document.body ? textOf(document.body).slice(0, maxLength ?? undefined) : "";
  },
} satisfies PageActions;

const takesFile = (element: Element) => element.matches("input[type=file]");

function findMarked(index: number): Element | null {
  return document.querySelector(`[${ELEMENT_INDEX_ATTRIBUTE}="${CSS.escape(String(index))}"]`);
}

/** Without a look at the page there is nothing to compare. */
async function findAtPoint({ seenUrl, ...point }: SeenPoint, patienceMs?: number): Promise<Element | undefined> {
  // A picture of a page was taken, yet this document has had no look: it must be a new one, and
  // the old point means nothing in it. Without `seenUrl` the result is undefined.
  if (!Sight.latest && seenUrl) throw refusal(`${seenUrl} has been loaded anew; take a new picture`);
  return Sight.latest?.findAt(point, patienceMs);
}

const liesInFrame = (point: Point) => innermostAt(point)?.matches("iframe, frame, embed, object") === true;

function sightOf(index: number): Sight {
  if (!Sight.latest) throw refusal(`elementIndex ${index} not found`);
  return Sight.latest;
}
