import { childrenOf, isElement, isText } from "#shared/shownTree.page.ts";
import { isDrawn } from "./controlsOnPage.page.ts";
import { SHOWS_VALUE, shownTextOf } from "./fieldValues.page.ts";
import { withoutMarks } from "./PageText.page.ts";

/** What a reader sees, and what is said of things, such as a picture's name. */
export interface PageReading {
  /** In the order of reading. */
  texts: ReadText[];
  /** Of each element on show, which of the texts are in it. */
  spans: Map<Element, { from: number; to: number }>;
  /** Those that somebody has needed: measuring takes time. */
  boxes: Map<Element, DOMRect>;
  /** The rows of tables by their height on the page, once somebody has needed them. */
  rowsByTop?: Map<number, Element[]>;
  /** Of each heading, the last first, what it tells of. Once somebody has needed them. */
  partsUnder?: Map<Element, Element>;
  /** Of what holds rows, the titles between those and all that is said there, by its words. Once somebody has needed it. */
  lists?: Map<Element, { titles: Element[]; said: Map<string, ReadText[]> }>;
  /** Of each name of controls, what is around those. Once somebody has needed it. */
  holders?: Map<string, Set<Element>>;
}

export interface ReadText {
  text: string;
  source: Element | Text;
  /** Of an element: which attribute says it, or that it holds this. A picture's address is for no reader. */
  kind?: string;
}

/** What stands in a box without being text. */
const THINGS = "img, svg, canvas, video, iframe, input, select, textarea, button";
/** Bootstrap 3 moves the titles of its picture buttons. */
const SAID = ["placeholder", "title", "data-original-title", "alt", "aria-label"];

export function readPage(root: Element | null = document.body): PageReading {
  const reading: PageReading = { texts: [], spans: new Map(), boxes: new Map() };
  if (root) readInto(reading, root, true);
  return reading;
}

/** One part of it. */
export function readAnew(part: Element, reading: PageReading): void {
  const { texts, spans } = reading;
  delete reading.lists;
  const { from, to } = spans.get(part) ?? { from: 0, to: 0 };
  const anew = readPage(part);
  if (!spans.has(part)) return;
  texts.splice(from, to - from, ...anew.texts);
  const more = anew.texts.length - (to - from);
  for (const span of spans.values()) {
    if (span.from >= to) span.from += more;
    if (span.to >= to) span.to += more;
  }
  for (const [it, span] of anew.spans) spans.set(it, { ...span, from: from + span.from, to: from + span.to });
}

export function textsIn(element: Element, { texts, spans }: PageReading): ReadText[] {
  const { from, to } = spans.get(element) ?? { from: 0, to: 0 };
  return texts.slice(from, to);
}

export function boxOf(element: Element, { boxes }: PageReading): DOMRect {
  const box = boxes.get(element) ?? element.getBoundingClientRect();
  boxes.set(element, box);
  return box;
}

export const wordsOf = (texts: ReadText[]) => texts.flatMap(({ text, kind }) => (kind === "src" ? [] : text)).join(" ");

function readInto(reading: PageReading, element: Element, isParentShown: boolean): void {
  const hasBox = element.checkVisibility();
  // An element without a box of its own shows its content as its parent does.
  if (!hasBox && getComputedStyle(element).display !== "contents") {
    if (isDrawn(element)) reading.spans.set(element, { from: reading.texts.length, to: reading.texts.length });
    return;
  }
  const isShown = hasBox ? element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) : isParentShown;
  const add = (content: string | null | undefined, source: Element | Text, kind?: string) => {
    const text = content?.replace(/[\s\p{Co}]+/gu, " ").trim();
    if (text && isShown) reading.texts.push({ text: withoutMarks(text), source, kind });
  };
  const span = { from: reading.texts.length, to: 0 };
  reading.spans.set(element, span);
  if (element.localName === "img") add(element.getAttribute("src"), element, "src");
  for (const name of SAID) add(element.getAttribute(name), element, name);
  // A tick tells none apart, and comes and goes.
  if (element.matches(SHOWS_VALUE)) add(shownTextOf(element), element, "value");
  for (const node of childrenOf(element)) {
    if (isElement(node)) readInto(reading, node, isShown);
    else if (isText(node)) add(node.data, node);
  }
  span.to = reading.texts.length;
}

/** Also of pictures and controls. */
export function isEmpty(box: Element, reading: PageReading): boolean {
  const { from, to } = reading.spans.get(box) ?? { from: 0, to: 0 };
  if (from < to || (box.matches(THINGS) && box.checkVisibility({ visibilityProperty: true }))) return false;
  return childrenOf(box).every((node) => !isElement(node) || isEmpty(node, reading));
}
