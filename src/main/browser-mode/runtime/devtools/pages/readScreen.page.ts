import { CELLS, cellsByRow } from "#shared/cellsByRow.page.ts";
import { shownPartOf } from "./aiming.page.ts";
import { isSpoken, isWithin, type PageReading } from "./readPage.page.ts";

const ROWS = "tr, [role=row]";
/** Of one text. The page's text has it whole. */
const MAX_TEXT_LENGTH = 500;

/** Where something stands: on which line, and in which column of a table's row. */
interface Spot {
  box: DOMRect;
  row?: Element;
  column: number;
}

/**
 * What a person reads on the screen, line by line, with each of the controls in its place as "[index text]". One screen
 * above counts, too: the heading of what is on screen may have been scrolled out.
 */
export function readScreen(controls: Element[], reading: PageReading): string {
  const { texts, sources, spans } = reading;
  const columns = columnsOf(reading);
  // The browser keeps each one up to date, so one for every text would slow the page down.
  const range = document.createRange();
  const spotOf = (element: Element | null, box: DOMRect): Spot => {
    const cell = element?.closest(CELLS);
    return { box, ...((cell && columns.get(cell)) ?? { column: 0 }) };
  };
  const ends: number[] = [];
  let written = "";
  let last: Spot | undefined;
  const write = (text: string, spot: Spot) => {
    written += gapBetween(last, spot) + text;
    last = spot;
  };
  let next = 0;
  const goTo = (at: number) => {
    for (;;) {
      const control = controls[next];
      const { from, to } = (control && spans.get(control)) ?? { from: 0, to: 0 };
      if ((ends.at(-1) ?? at + 1) <= at) {
        written += "]";
        ends.pop();
      } else if (control && from <= at) {
        write(`[${next++}`, spotOf(control, shownPartOf(control).getBoundingClientRect()));
        ends.push(to);
      } else return;
    }
  };
  for (const [at, [place, text]] of texts.entries()) {
    goTo(at);
    const source = sources[at];
    if (!source || !isSpoken(place) || isExplained(at, reading)) continue;
    const box = boxOf(source, range);
    const element = source instanceof Element ? source : source.parentElement;
    if (isNear(box, element)) write(startOf(text), spotOf(element, box));
  }
  goTo(texts.length);
  return written.trim();
}

/** What is said of a thing, such as a picture's name, is no text on the page where the thing has one itself. */
function isExplained(at: number, { texts }: PageReading): boolean {
  const [, thing, kind] = /^(.*)@([a-z-]+)$/.exec(texts[at]?.[0] ?? "") ?? [];
  if (thing === undefined || kind === "value") return false;
  const next = texts.slice(at + 1, at + 6).find(([place]) => isSpoken(place));
  return kind === "placeholder" || (next !== undefined && isWithin(next[0], thing));
}

function boxOf(source: Element | Text, range: Range): DOMRect {
  if (source instanceof Element) return source.getBoundingClientRect();
  range.selectNodeContents(source);
  return range.getBoundingClientRect();
}

function isNear({ top, bottom, left, right, width, height }: DOMRect, element: Element | null): boolean {
  if (width <= 1 || height <= 1 || bottom <= -innerHeight || top >= innerHeight) return false;
  // A wide table is read as a whole, but not a drawer that is closed.
  return ((right > 0 && left < innerWidth) || element?.closest(ROWS) != null) && !isShut(element);
}

/** Folded up, or only for screen readers. */
function isShut(element: Element | null): boolean {
  for (let box = element; box; box = box.parentElement) {
    const { width, height } = box.getBoundingClientRect();
    if ((width <= 1 || height <= 1) && /hidden|clip/.test(getComputedStyle(box).overflow)) return true;
  }
  return false;
}

function columnsOf({ spans }: PageReading): Map<Element, { row: Element; column: number }> {
  const rows = cellsByRow(document.body, (cell) => spans.has(cell));
  return new Map(
    [...rows].flatMap(([row, cells]) => cells.flatMap((cell, column) => (cell ? [[cell, { row, column }]] : []))),
  );
}

/**
 * A table's row stays one line. A tab stands for each column that the next one is further on: a refund without a price is
 * no price.
 */
function gapBetween(last: Spot | undefined, { box, row, column }: Spot): string {
  const isInRow = row !== undefined && row === last?.row;
  const from = isInRow ? last.column : 0;
  if (column > from) return (isInRow ? "" : "\n") + "\t".repeat(column - from);
  const middle = (box.top + box.bottom) / 2;
  const isBeside = last && (isInRow || !row) && middle > last.box.top && middle < last.box.bottom;
  return isBeside ? " " : isInRow ? " / " : "\n";
}

const startOf = (text: string) =>
  text.length > MAX_TEXT_LENGTH
    ? `${text.slice(0, MAX_TEXT_LENGTH)}… [${text.length - MAX_TEXT_LENGTH} more characters]`
    : text;
