import { childrenOf, isElement, isText } from "#shared/shownTree.page.ts";
import { shownPartOf } from "./aiming.page.ts";
import { SHOWS_VALUE, shownTextOf, tickOf, VALUE_FIELD } from "./fieldValues.page.ts";
import { type Cell, PageText, type Place } from "./PageText.page.ts";
import type { Screen } from "./pageAnswers.ts";
import { FRAME, UNREAD } from "./pageScriptTerms.ts";
import { boxOf, type PageReading, readPage } from "./readPage.page.ts";
import { canComeIn, liesBeside, screenNow } from "./scrolling.page.ts";
import { tablesOf } from "./tableRows.page.ts";

/** Of one text on the screen. The page's text has it whole. */
const MAX_TEXT_LENGTH = 500;

/** Begins a control until all is read. It is taken out of the page's own texts. */
const MARK = "\f";
/** Older pages write their icons as letters of a font that only they have. */
const NO_WORDS = /\f|\p{Co}/gu;
const TICK = "✓";

/**
 * Of the whole page also what is folded up, of the screen also one above it: the heading of what is on it may have been
 * scrolled out. A control's name has what is only for screen readers: that tells what a picture on it doesn't.
 */
type View = "page" | "screen" | "name";

/** What an element passes on to all that stands in it. */
interface Around {
  /** A cell or paragraph that begins on the screen is read on below it, such as "Cancelled" or small cents under a price. */
  block: DOMRect;
  cell?: Cell;
  isStruck?: boolean;
  isHidden?: boolean;
}

/** A text with a box for each of its lines, or an element. */
interface Part {
  node: Text | Element;
  boxes: DOMRect[];
}

/**
 * What a person reads, line by line, with each of the controls in its place as "@[index text]". The browser's own `innerText`
 * makes 1349 of $13 and raised cents, tells an old price like the new one, tears rows apart, and leaves out what fields hold.
 */
export function textOf(
  root: Element,
  view: View,
  reading = readPage(root),
  controls: Element[] = [],
  first = 0,
): string {
  if (document.contentType === "application/pdf") return "[a PDF: not read; a picture shows it]";
  const indexes = new Map(controls.map((control, index) => [control, first + index]));
  const { cells, partsOf } = tablesOf(reading);
  const page = new PageText();
  const skipsIcons = view === "name" && /\p{L}/u.test(root.textContent);
  const screen = screenNow();

  function read(element: Element, boxes: DOMRect[], around: Around) {
    const style = getComputedStyle(element);
    const isHidden = around.isHidden || hidesAll(element, style, view);
    // A line goes on into what stands in it, but not into a box of its own, by which pages keep a new price free of it.
    const isStruckAround = around.isStruck && !style.display.startsWith("inline-");
    const isStruck = isStruckAround || style.textDecorationLine.includes("line-through");
    const cell = cells.get(element) ?? around.cell;
    const isInBlock = /^(inline|contents)$/.test(style.display) || around.cell?.isLayout === false;
    const block = isInBlock ? around.block : boxOf(element, reading);
    const isRead = (box: DOMRect) =>
      view === "name" ||
      (box.width > 1 && box.height > 1 && (view === "page" || isNearScreen(box, block, element, screen)));
    const write = (whole: string, place: Place) => {
      const text = whole.replace(NO_WORDS, " ").trim();
      const isShown = !isHidden && style.visibility === "visible" && place.boxes.some(isRead);
      if (!text || !isShown) return;
      page.write(view === "screen" ? startOf(text, MAX_TEXT_LENGTH) : text, { ...place, cell }, isStruck);
    };

    const index = indexes.get(element);
    // What stands in a frame has lines of its own.
    const marked = () => (element.matches(FRAME) ? [] : [shownPartOf(element).getBoundingClientRect()]);
    const isTicked = tickOf(element) === "true";
    if (index !== undefined) page.write(`${MARK}${index}${isTicked ? ` ${TICK}` : ""}`, { boxes: marked(), cell });
    if (!(skipsIcons && isLibrarysIcon(element))) {
      write(ownTextOf(element, reading, view, index !== undefined), { boxes });
    }
    if (element.localName === "br") page.endLine();

    // A row that goes on in other tables is read as a whole where it begins.
    const row = partsOf.get(element) ?? [element];
    const parts = (row[0] === element ? row : []).flatMap(childrenOf).flatMap((node) => partOf(node, reading) ?? []);
    if (row.length > 1) parts.sort((one, other) => leftOf(one) - leftOf(other));
    for (const { node, boxes } of asTheyLie(parts)) {
      if (isText(node)) {
        const isCollapsed = style.whiteSpaceCollapse === "collapse";
        write(isCollapsed ? node.data.replace(/\s+/g, " ") : node.data, { boxes, text: node });
      } else read(node, boxes, { block, cell, isStruck, isHidden });
    }
    if (index !== undefined) page.add("]");
  }

  const block = root.getBoundingClientRect();
  read(root, [block], { block });
  return page.end().replaceAll(MARK, "@[");
}

export function startOf(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length)}… [${text.length - length} more characters]` : text;
}

let range: Range | undefined;

/** Nothing, when it isn't shown. */
function partOf(node: Node, reading: PageReading): Part | undefined {
  if (isElement(node)) return reading.spans.has(node) ? { node, boxes: [boxOf(node, reading)] } : undefined;
  const start = isText(node) ? node.data.search(/\S/) : -1;
  if (!isText(node) || start < 0) return undefined;
  // The browser keeps each one up to date, so one for every text would slow the page down.
  range ??= document.createRange();
  range.setStart(node, start);
  range.setEnd(node, node.data.trimEnd().length);
  const boxes = [...range.getClientRects()];
  return boxes.length > 0 ? { node, boxes } : undefined;
}

/** What a field holds, or what is said of a thing without a text in it, such as a picture's name. */
function ownTextOf(element: Element, { texts, spans }: PageReading, view: View, isMarked: boolean): string {
  const last = texts[(spans.get(element)?.to ?? 0) - 1];
  const said = last?.source === element && /title|alt|label/.test(last.kind ?? "") ? last.text : "";
  if (view === "name") return said;
  // What it shows takes the place of its number.
  if (element.matches(FRAME)) return isMarked ? "" : `[${said || "a frame"}: ${UNREAD}]`;
  if (tickOf(element) === "true") return isMarked ? "" : TICK;
  if (isMarked || !element.matches(VALUE_FIELD)) return (element.matches(SHOWS_VALUE) && shownTextOf(element)) || said;
  // Component libraries keep a choice's code in an unseen field beside its name.
  if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return "";
  if (element instanceof HTMLSelectElement) {
    return Array.from(element.options, ({ label, selected }) => (selected ? `${TICK} ${label}` : label)).join(" / ");
  }
  // Among plain boxes, the next figure would take the place of an empty one that is left out. One for searching a list is
  // empty beside what has been chosen there.
  return shownTextOf(element).trim() || (element.role === "combobox" ? "" : "___");
}

/** Ant Design and Semi label each with its file's name, such as "plus" beside "Add". */
const isLibrarysIcon = ({ role, ariaLabel, classList }: Element) =>
  role === "img" && classList.value.includes(`icon-${ariaLabel}`);

/** Long lists draw new rows into old ones, and so not in their order. What lies over others, such as a menu, stays in it. */
function asTheyLie(parts: Part[]): Part[] {
  const sorted: Part[] = [];
  for (const part of parts) {
    let at = sorted.length;
    while (liesAbove(part, sorted[at - 1])) at--;
    sorted.splice(at, 0, part);
  }
  return sorted;
}

function liesAbove(part: Part, other: Part | undefined): boolean {
  const [start, end, above] = [part.boxes[0], part.boxes.at(-1), other?.boxes[0]];
  if (!other || !start || !end || !above || end.bottom > above.top) return false;
  return start.left < above.right && above.left < start.right && positionOf(part) === positionOf(other);
}

const positionOf = ({ node }: Part) => (isElement(node) ? getComputedStyle(node).position : "static");
const leftOf = ({ boxes }: Part) => boxes[0]?.left ?? 0;

/** Whoever reads the whole page can unfold or scroll to what is in it. What is only for screen readers is there once more. */
function hidesAll(element: Element, style: CSSStyleDeclaration, view: View): boolean {
  // How a body cuts off its content is how the window does.
  if (view === "name" || element === document.body) return false;
  const isClear = view === "screen" && style.opacity === "0";
  // What has no box of its own, such as a slot, cuts off nothing.
  if (!(isClear || /hidden|clip/.test(style.overflow)) || style.display === "contents") return false;
  const { width, height } = element.getBoundingClientRect();
  return isClear || (view === "page" ? Math.max(width, height) : Math.min(width, height)) <= 1;
}

/** A wide table is read as a whole, but not a drawer that is closed. */
function isNearScreen(box: DOMRect, block: DOMRect, element: Element, { top, bottom }: Screen): boolean {
  const isFar = box.bottom <= 2 * top - bottom || block.top >= bottom || box.top >= 2 * bottom - top;
  return !isFar && (!liesBeside(box) || canComeIn(element, box));
}
