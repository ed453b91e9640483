import { childrenOf } from "#shared/shownTree.page.ts";
import { INTERACTIVE } from "./controlsOnPage.page.ts";
import { SECRET, shownTextOf } from "./fieldValues.page.ts";
import { withoutMarks } from "./PageText.page.ts";

/** All by which a reader tells things apart: words, what fields hold, pictures, and where links lead. */
export interface PageReading {
  /** In the order of reading, each with its place in the page's tree. */
  texts: [place: string, text: string][];
  /** Where each of them comes from. */
  sources: (Element | Text)[];
  /** Of each element on show: its place, and which of the texts are in it. */
  spans: Map<Element, { place: string; from: number; to: number }>;
}

/** Ends the place of what isn't read but belongs to a thing, such as a picture, or that it isn't chosen. */
const UNSPOKEN = "@unspoken";
/** Ends the place of a text that tells a moment which the page gives as such, too: "36 min ago" goes on by itself. */
const MOMENT = "@moment";
/** End the places of what may change its look at any time: a field of one colour, and a drawing. */
const [SWATCH, DRAWING] = [`@swatch${UNSPOKEN}`, `@drawing${UNSPOKEN}`];
const CHOICES = ["checked", "current", "pressed", "selected"];

export const TICK = "✓";
const TICKS = "[type=checkbox], [type=radio]";
const NAMES = /^(id|class|style|href|xlink:href|aria-.*|data-.*)$/;
const TRANSPARENT = "rgba(0, 0, 0, 0)";

export function readPage(): PageReading {
  const reading: PageReading = { texts: [], sources: [], spans: new Map() };
  if (document.body) readInto(reading, document.body, "", true, drawnTicks());
  return reading;
}

export const isWithin = (place: string, outer: string) =>
  place.startsWith(outer) && /^([/@]|$)/.test(place.slice(outer.length));

export const isSpoken = (place: string) => !place.endsWith(UNSPOKEN);

export const isSwatch = (place: string) => place.endsWith(SWATCH);

export const isDrawing = (place: string) => place.endsWith(DRAWING);

export const tellsMoment = (place: string) => place.endsWith(MOMENT);

/** Whether the text only says what is ticked or chosen. */
export const isChoice = (text = TICK) => text === TICK || CHOICES.some((name) => text.startsWith(`${name}: `));

/** What a reader sees in the outer element, apart from the inner one. */
export function wordsBeside(inner: Element, outer: Element, { texts, spans }: PageReading): string {
  const [own, all] = [spans.get(inner), spans.get(outer)];
  if (!own || !all) return "";
  return [...texts.slice(all.from, own.from), ...texts.slice(own.to, all.to)]
    .flatMap(([place, text]) => (isSpoken(place) ? text : []))
    .join(" ");
}

export function wordsIn(part: Element, { texts, spans }: PageReading): string {
  const { from, to } = spans.get(part) ?? { from: 0, to: 0 };
  return texts
    .slice(from, to)
    .flatMap(([place, text]) => (isSpoken(place) ? text : []))
    .join(" ");
}

/** All that a reader sees outside of these parts. */
export function wordsApartFrom(parts: Element[], { texts, spans }: PageReading): string {
  const isLeftOut = Array<boolean>(texts.length).fill(false);
  for (const part of parts) {
    const { from, to } = spans.get(part) ?? { from: 0, to: 0 };
    isLeftOut.fill(true, from, to);
  }
  return texts.flatMap(([place, text], index) => (isSpoken(place) && !isLeftOut[index] ? text : [])).join(" ");
}

function readInto(
  reading: PageReading,
  element: Element,
  place: string,
  isParentShown: boolean,
  ticks: ReadonlySet<Element>,
  given = new Map<Node, string>(),
): void {
  const hasBox = element.checkVisibility();
  // An element without a box of its own shows its content as its parent does.
  if (!hasBox && getComputedStyle(element).display !== "contents") return;
  const isShown = hasBox ? element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) : isParentShown;
  const add = (kind: string, text: string | null | undefined, source: Element | Text = element, where = place) => {
    const words = text?.replace(/\s+/g, " ").trim();
    if (!words || !isShown) return;
    reading.texts.push([where + kind, withoutMarks(words)]);
    reading.sources.push(source);
  };
  const span = { place, from: reading.texts.length, to: 0 };
  reading.spans.set(element, span);
  for (const name of ["placeholder", "title", "alt", "aria-label"]) add(`@${name}`, element.getAttribute(name));
  add("@value", contentOf(element));
  add(UNSPOKEN, [addressOf(element), momentOf(element), ...choicesOf(element)].filter(Boolean).join(" "));
  add(SWATCH, swatchOf(element, ticks));
  add(DRAWING, drawingOf(element, ticks));
  // What a component is given keeps its place, whatever this draws around it.
  if (element.shadowRoot) for (const [node, where] of placesIn(place, element.childNodes)) given.set(node, where);
  for (const [node, drawn] of placesIn(element.shadowRoot ? `${place}/#drawn` : place, childrenOf(element))) {
    const where = given.get(node) ?? drawn;
    if (node instanceof Element) readInto(reading, node, where, isShown, ticks, given);
    else if (node instanceof Text) add(momentOf(element) && MOMENT, node.data, node, where);
  }
  span.to = reading.texts.length;
}

/** Each kind is counted by itself: a button may draw a wave into itself for a moment, in front of its words. */
function placesIn(place: string, nodes: Iterable<Node>): [Node, string][] {
  const counts = new Map<string, number>();
  return Array.from(nodes, (node) => {
    const kind = node.nodeName.replaceAll("@", "");
    const count = (counts.get(kind) ?? 0) + 1;
    counts.set(kind, count);
    return [node, `${place}/${count}${kind}`];
  });
}

function contentOf(field: Element): string | undefined {
  const isTicked = field instanceof HTMLInputElement && field.matches("[type=checkbox], [type=radio]") && field.checked;
  if (isTicked || field.getAttribute("aria-checked") === "true") return TICK;
  return field.matches("select, textarea, input:not([type=checkbox], [type=radio])") && !field.matches(SECRET)
    ? shownTextOf(field)
    : undefined;
}

function choicesOf(element: Element): string[] {
  const isTickable = element instanceof HTMLInputElement && element.matches("[type=checkbox], [type=radio]");
  const chosen = CHOICES.filter((name) => element.hasAttribute(`aria-${name}`));
  const said = chosen.map((name) => `${name}: ${element.getAttribute(`aria-${name}`)}`);
  return isTickable ? [`checked: ${element.checked}`, ...said] : said;
}

/** A mere day leaves open which time of it the text tells. */
const momentOf = (element: Element) =>
  element instanceof HTMLTimeElement && element.dateTime.includes(":") ? element.dateTime : "";

function addressOf(element: Element): string | undefined {
  if (element instanceof HTMLAnchorElement) return element.href;
  // One that hasn't come yet is a blank point.
  if (element instanceof HTMLImageElement) return element.naturalWidth > 1 ? element.currentSrc : undefined;
  if (element instanceof SVGImageElement || element instanceof SVGUseElement) return element.href.baseVal;
  const isEmpty = element.childNodes.length === 0;
  // A control that holds more may light up under the pointer.
  if (!isEmpty && element.closest(INTERACTIVE)) return undefined;
  const { backgroundImage } = getComputedStyle(element);
  const isPicture = backgroundImage !== "none" && (isEmpty || backgroundImage.includes("url("));
  return isPicture ? backgroundImage : undefined;
}

/**
 * What a page draws for ticks that can't be seen, without words: what stands right behind one, and a box that holds no other
 * control. It changes with the tick and tells no things apart.
 */
function drawnTicks(): ReadonlySet<Element> {
  const ticks = [...document.querySelectorAll(TICKS)].filter(
    (it) => it.clientWidth <= 1 || !it.checkVisibility({ opacityProperty: true, visibilityProperty: true }),
  );
  return new Set(ticks.flatMap((it) => [it.nextElementSibling, boxOf(it)].filter(isWordless)));
}

const isWordless = (element: Element | null): element is Element => element?.textContent.trim() === "";

/** A label holds what the tick is for, too. */
function boxOf(tick: Element): Element {
  const box = tick.parentElement;
  const isItsOwn = isWordless(box) && !box.matches("label") && box.querySelectorAll(INTERACTIVE).length === 1;
  return isItsOwn ? boxOf(box) : tick;
}

const isIn = (parts: ReadonlySet<Element>, element: Element | null): boolean =>
  element !== null && (parts.has(element) || isIn(parts, element.parentElement));

/** A control may light up under the pointer. The colour of a thing to choose is its own, and not the style sheet's. */
function swatchOf(element: Element, ticks: ReadonlySet<Element>): string | undefined {
  if (!(element instanceof HTMLElement) || element.childNodes.length > 0) return undefined;
  const { backgroundColor } = getComputedStyle(element);
  if (backgroundColor === TRANSPARENT || element.closest(INTERACTIVE)) return undefined;
  return element.style.backgroundColor || !isIn(ticks, element) ? backgroundColor : undefined;
}

/** Its shapes and colours, in short. Names are new each time, also those of gradients. */
function drawingOf(element: Element, ticks: ReadonlySet<Element>): string | undefined {
  if (!(element instanceof SVGSVGElement) || element.ownerSVGElement) return undefined;
  if (element.closest(INTERACTIVE) || isIn(ticks, element)) return undefined;
  const looks = [element, ...element.querySelectorAll("*")].flatMap((part) => {
    const { fill, stroke } = getComputedStyle(part);
    const given = [...part.attributes].flatMap(({ name, value }) => (NAMES.test(name) ? [] : value));
    return [part.localName, fill, stroke, ...given].filter((it) => !it.includes("url("));
  });
  let sum = 0;
  for (const letter of looks.join(" ")) sum = (sum * 31 + letter.charCodeAt(0)) | 0;
  return `drawing ${sum}`;
}
