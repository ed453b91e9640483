import { parentOf } from "#shared/shownTree.page.ts";

/** "@[7 Refund]" is an element in the snapshot, and never what a page itself has written. */
export const withoutMarks = (text: string) => text.replace(/(?<!@)@+(?=\[\d)/g, "");

export interface Cell {
  row: unknown;
  column: number;
  /** It may only lay out the page, and keeps its lines: there is a table in the row, or it is none by its own tags. */
  isLayout?: boolean;
}

export interface Place {
  /** A text has a box for each of its lines. */
  boxes: DOMRect[];
  /** Until a line break. */
  text?: Text;
  cell?: Cell;
}

/** What is read of a page, in lines as a person sees them, with "~~" around what is struck out, such as an old price. */
export class PageText {
  private readonly pieces: string[] = [];
  private last: Place | undefined;
  private isStruck = false;

  write(text: string, place: Place, isStruck = false): void {
    const gap = gapBetween(this.last, place);
    const goesOn = this.isStruck && isStruck && !/[\t\n]/.test(gap);
    if (this.isStruck && !goesOn) this.pieces.push("~~");
    this.pieces.push(gap);
    if (isStruck && !goesOn) this.pieces.push("~~");
    // A table's row stays one line.
    this.pieces.push(place.cell ? text.replace(/\s*\n\s*/g, " / ") : text);
    this.last = place;
    this.isStruck = isStruck;
  }

  /** What belongs to the last text. */
  add(text: string): void {
    if (this.isStruck) this.pieces.push("~~");
    this.isStruck = false;
    this.pieces.push(text);
  }

  endLine(): void {
    delete this.last?.text;
  }

  end(): string {
    this.add("");
    // A tab in front tells that the first column is empty there.
    return withoutMarks(this.pieces.join("")).replace(/^\n+|\s+$/g, "");
  }
}

/** A tab stands for each column that the next one is further on: a refund without a price is no price. */
function gapBetween(last: Place | undefined, next: Place): string {
  const [from, column] = [last?.cell?.column ?? 0, next.cell?.column ?? 0];
  const newLine = `\n${"\t".repeat(column)}`;
  if (!last || last.cell?.row !== next.cell?.row || column < from) return newLine;
  const isLayout = !next.cell || next.cell.isLayout;
  const isOnLine = goesOn(last, next);
  if (!isOnLine && isLayout) return newLine;
  if (column > from) return "\t".repeat(column - from);
  return isOnLine ? gapOnLine(last, next) : " / ";
}

/** Beside it, or further on in a text that is wrapped. */
function goesOn(last: Place, next: Place): boolean {
  const [end, start] = [last.boxes.at(-1), next.boxes[0]];
  if (!end || !start) return false;
  const areBothTexts = last.text && next.text;
  // What is folded up may lie over the text below it.
  const mayGoOn = !areBothTexts || areApart(end, start);
  if (mayGoOn && (isBeside(end, start) || isBeside(start, end))) return true;
  return Boolean(areBothTexts) && blockOf(last.text) === blockOf(next.text);
}

/** The cents of a price are often only raised, or smaller. */
function gapOnLine({ text: before, boxes }: Place, { text: after, boxes: [start] }: Place): string {
  const end = boxes.at(-1);
  if (!before || !after || !end || !start || blockOf(before) !== blockOf(after)) return " ";
  const size = sizeOf(after);
  if (/\d\s*$/.test(before.data) && /^\s*\d/.test(after.data) && sizeOf(before) !== size) {
    const isRaised = start.height < end.height && start.top + start.bottom < end.top + end.bottom;
    return isRaised ? "^" : " ";
  }
  // Also a word that is marked as found has some room around it, but less than a blank.
  const isNext = isBeside(end, start) && Math.max(start.left - end.right, end.left - start.right) < size / 5;
  return isNext ? "" : " ";
}

/** Also an empty box without a height. */
export function isBeside({ top, bottom }: DOMRect, other: DOMRect): boolean {
  const middle = (other.top + other.bottom) / 2;
  return middle >= top && middle <= bottom;
}

/** Neither lies over the other. */
export const areApart = (one: DOMRect, other: DOMRect) => other.left > one.right - 1 || other.right < one.left + 1;

function blockOf(text: Text | undefined): Element | null {
  let block = text ? parentOf(text) : null;
  while (block && /^(inline|contents|ruby)/.test(getComputedStyle(block).display)) block = parentOf(block);
  return block;
}

function sizeOf(text: Text): number {
  const parent = parentOf(text);
  return parent ? Number.parseFloat(getComputedStyle(parent).fontSize) : 0;
}
