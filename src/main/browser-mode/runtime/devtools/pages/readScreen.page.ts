import { CELLS, cellsByRow } from "#shared/cellsByRow.page.ts";
import { childrenOf, closestShown, parentOf, shownTree } from "#shared/shownTree.page.ts";
import { shownPartOf } from "./aiming.page.ts";
import { isStruckIn, PageText } from "./PageText.page.ts";
import type { PageReading } from "./readPage.page.ts";
import { rowsOfBoxes, THINGS } from "./rowsOfBoxes.page.ts";
import { canComeIn, liesBeside } from "./scrolling.page.ts";
import { isOneRow, ROWS } from "./tableRows.page.ts";

/** Of one text. The page's text has it whole. */
const MAX_TEXT_LENGTH = 500;

/** Begins an element until all is read. The page's texts have only plain blanks. */
const MARK = "\f";

/** Where something stands: on which line, and in which column of a table's row. */
interface Spot {
  box: DOMRect;
  text?: Text;
  row?: unknown;
  column: number;
  /** It may be no table but cards, or an article beside an empty box, and keeps its lines. */
  isLayout?: boolean;
}

/** A text by its number, or an element. */
interface Part {
  it: number | Element;
  box: DOMRect;
  position?: string;
}

/**
 * What a person reads on the screen, line by line, with each of the controls in its place as "@[index text]". One screen
 * above counts, too: the heading of what is on screen may have been scrolled out.
 */
export function readScreen(controls: Element[], reading: PageReading): string {
  // A page that only begins has none.
  if (!document.body) return "";
  const { texts, spans } = reading;
  const indexes = new Map(controls.map((control, index) => [control, index]));
  const { columns, firsts } = tablesOf(reading);
  const rests = Map.groupBy(firsts.keys(), (row) => firsts.get(row));
  // The browser keeps each one up to date, so one for every text would slow the page down.
  const range = document.createRange();
  const boxOfTexts = (node: Node): DOMRect => {
    range.selectNodeContents(node);
    return range.getBoundingClientRect();
  };
  const boxOf = (it: Part["it"]): DOMRect => {
    const source = typeof it === "number" ? texts[it]?.source : it;
    return source instanceof Text ? boxOfTexts(source) : (source ?? document.body).getBoundingClientRect();
  };
  const spotOf = (element: Element | null, box: DOMRect): Spot => {
    let cell = element;
    while (cell && !columns.has(cell) && !cell.matches(CELLS)) cell = parentOf(cell);
    return { box, ...((cell && columns.get(cell)) ?? { column: 0 }) };
  };
  const page = new PageText();
  let last: Spot | undefined;
  const write = (text: string, spot: Spot, isStruck = false) => {
    const gap = gapBetween(last, spot);
    page.add(gap === " " && last?.text && spot.text ? page.gapOnLine(last.text, spot.text) : gap, text, isStruck);
    last = spot;
  };
  const readText = (at: number, box: DOMRect, isStruck: boolean) => {
    const { text = "", source } = texts[at] ?? {};
    if (!source || isExplained(at, reading)) return;
    const element = source instanceof Element ? source : parentOf(source);
    const spot = { ...spotOf(element, box), ...(source instanceof Text && { text: source }) };
    if (isNear(box, element)) write(startOf(text), spot, isStruck);
  };
  const read = (element: Element, isStruckAround = false) => {
    const isStruck = isStruckIn(getComputedStyle(element), isStruckAround);
    const index = indexes.get(element);
    if (index !== undefined) write(`${MARK}${index}`, spotOf(element, shownPartOf(element).getBoundingClientRect()));
    const beside = rests.get(element) ?? [];
    const parts = [element, ...beside].flatMap((part) => partsOf(part, spans)).map((it) => ({ it, box: boxOf(it) }));
    if (beside.length > 0) parts.sort((one, other) => one.box.left - other.box.left);
    for (const { it, box } of asTheyLie(parts)) {
      if (typeof it === "number") readText(it, box, isStruck);
      else if (!firsts.has(it) && !(isFar(box) && isFar(boxOfTexts(it)))) read(it, isStruck);
    }
    if (index !== undefined) page.add("", "]");
  };
  read(document.body);
  return page.end().replaceAll(MARK, "@[");
}

function partsOf(element: Element, spans: PageReading["spans"]): Part["it"][] {
  const parts: Part["it"][] = [];
  let { from: at, to } = spans.get(element) ?? { from: 0, to: 0 };
  for (const child of childrenOf(element)) {
    const span = child instanceof Element && spans.get(child);
    if (!span) continue;
    while (at < span.from) parts.push(at++);
    parts.push(child);
    at = span.to;
  }
  while (at < to) parts.push(at++);
  return parts;
}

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
  if (!other || part.box.bottom > other.box.top) return false;
  const isInColumn = part.box.left < other.box.right && other.box.left < part.box.right;
  return isInColumn && positionOf(part) === positionOf(other);
}

function positionOf(part: Part): string {
  part.position ??= typeof part.it === "number" ? "static" : getComputedStyle(part.it).position;
  return part.position;
}

/** What is said of a thing, such as a picture's name, is no text on the page where the thing has one itself. */
function isExplained(at: number, { texts, spans }: PageReading): boolean {
  const { source, kind } = texts[at] ?? {};
  if (!(source instanceof Element) || kind === "value") return false;
  return kind === "placeholder" || at + 1 < (spans.get(source)?.to ?? 0);
}

const isFar = ({ top, bottom }: DOMRect) => bottom <= -innerHeight || top >= innerHeight;

function isNear(box: DOMRect, element: Element | null): boolean {
  if (box.width <= 1 || box.height <= 1 || isFar(box)) return false;
  // A wide table is read as a whole, but not a drawer that is closed.
  return (!liesBeside(box) || closestShown(element, ROWS) || canComeIn(element, box)) && !isShut(element);
}

/** Folded up, or only for screen readers. What is laid over the page is cut off by none but the box in which it is placed. */
function isShut(element: Element | null): boolean {
  let box: Element | null = element;
  while (box && box !== document.body) {
    const { width, height } = box.getBoundingClientRect();
    const { overflow, position } = getComputedStyle(box);
    if ((width <= 1 || height <= 1) && /hidden|clip/.test(overflow)) return true;
    box = box instanceof HTMLElement && /absolute|fixed/.test(position) ? box.offsetParent : parentOf(box);
  }
  return false;
}

/** The column of each cell, and to which row of a table beside it each of the others belongs. */
function tablesOf({ spans }: PageReading) {
  const columns = new Map<Element, Pick<Spot, "row" | "column" | "isLayout">>();
  const firsts = new Map<Element, Element>();
  const byHeight = new Map<number, Element[]>();
  for (const [row, cells] of cellsByRow(spans.keys())) {
    const top = Math.round(row.getBoundingClientRect().top);
    const before = byHeight.get(top) ?? [];
    const beside = before.find((other) => isOneRow(other, row));
    if (beside) firsts.set(row, firsts.get(beside) ?? beside);
    byHeight.set(top, [...before, row]);
    for (const [column, cell] of cells.entries()) {
      if (cell) columns.set(cell, { row: firsts.get(row) ?? row, column });
    }
  }
  const isFilled = (cell: Element) => {
    const { from, to } = spans.get(cell) ?? { from: 0, to: 0 };
    return (
      from < to || [...cell.querySelectorAll(THINGS)].some((it) => it.checkVisibility({ visibilityProperty: true }))
    );
  };
  // Some of those beside each other repeat all columns, hidden, and others have only their own.
  const joined = new Set<unknown>(firsts.values());
  const cells = [...columns].flatMap(([cell, spot]) =>
    joined.has(spot.row) ? { spot, left: Math.round(cell.getBoundingClientRect().left), isFilled: isFilled(cell) } : [],
  );
  const lefts = new Set(cells.flatMap(({ left, isFilled }) => (isFilled ? left : [])));
  for (const { spot, left } of cells) spot.column = [...lefts].filter((other) => other < left).length;
  for (const row of rowsOfBoxes(shownTree(document.body))) {
    for (const [column, cell] of row.entries()) columns.set(cell, { row, column, isLayout: true });
  }
  return { columns, firsts };
}

/**
 * A table's row stays one line. A tab stands for each column that the next one is further on: a refund without a price is
 * no price.
 */
function gapBetween(last: Spot | undefined, { box, row, column, isLayout }: Spot): string {
  const isInRow = row !== undefined && row === last?.row && column >= last.column;
  const middle = (box.top + box.bottom) / 2;
  const isBeside = last && (isInRow || !row) && middle > last.box.top && middle < last.box.bottom;
  const goesOn = isInRow && (isBeside || !isLayout);
  const from = goesOn ? last.column : 0;
  if (column > from) return (goesOn ? "" : "\n") + "\t".repeat(column - from);
  return isBeside ? " " : goesOn ? " / " : "\n";
}

const startOf = (text: string) =>
  text.length > MAX_TEXT_LENGTH
    ? `${text.slice(0, MAX_TEXT_LENGTH)}… [${text.length - MAX_TEXT_LENGTH} more characters]`
    : text;
