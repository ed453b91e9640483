import { parentOf } from "#shared/shownTree.page.ts";

/** "@[7 Refund]" is an element in the snapshot, and never what a page itself has written. */
export const withoutMarks = (text: string) => text.replace(/(?<!@)@+(?=\[\d)/g, "");

/** What is read of a page, with "~~" around what is struck out there, such as an old price. */
export class PageText {
  private readonly pieces: string[] = [];
  private isStruck = false;
  /** Those last asked for: measuring takes time. */
  private measured: [Text, DOMRectList][] = [];
  /** The browser keeps each one up to date, so one for every text would slow the page down. */
  private static range?: Range;

  add(gap: string, text: string, isStruck = false): void {
    const goesOn = this.isStruck && isStruck && !/[\t\n]/.test(gap);
    if (this.isStruck && !goesOn) this.pieces.push("~~");
    this.pieces.push(gap);
    if (isStruck && !goesOn) this.pieces.push("~~");
    this.pieces.push(text);
    this.isStruck = isStruck;
  }

  end(): string {
    this.add("", "");
    // A tab in front tells that the first column is empty there.
    return withoutMarks(this.pieces.join("")).replace(/^\n+|\s+$/g, "");
  }

  /** A wrapped text has one for each line, and one that isn't drawn has none. */
  boxesOf(text: Text): DOMRectList {
    const known = this.measured.find(([it]) => it === text);
    if (known) return known[1];
    PageText.range ??= document.createRange();
    PageText.range.selectNodeContents(text);
    const boxes = PageText.range.getClientRects();
    this.measured = [[text, boxes], ...this.measured.slice(0, 1)];
    return boxes;
  }

  goesOn(before: Text, after: Text): boolean {
    const [end, start] = [[...this.boxesOf(before)].at(-1), this.boxesOf(after)[0]];
    return !end || !start || isOnLine(end, start);
  }

  /** Between two texts that follow each other: the cents of a price are often only raised, or smaller. */
  gapOnLine(before: Text, after: Text): string {
    if (/\s$/.test(before.data) || /^\s/.test(after.data) || blockOf(before) !== blockOf(after)) return " ";
    const [end, start] = [[...this.boxesOf(before)].at(-1), this.boxesOf(after)[0]];
    if (!end || !start) return "";
    const size = sizeOf(after);
    if (/\d$/.test(before.data) && /^\d/.test(after.data) && sizeOf(before) !== size) {
      const isRaised = start.height < end.height && start.top + start.bottom < end.top + end.bottom;
      return isRaised ? "^" : " ";
    }
    // Also a word that is marked as found has some room around it, but less than a blank.
    return isOnLine(end, start) && Math.max(start.left - end.right, end.left - start.right) >= size / 4 ? " " : "";
  }
}

const isOnLine = (one: DOMRect, other: DOMRect) => one.top < other.bottom && other.top < one.bottom;

function blockOf(text: Text): Element | null {
  let block = parentOf(text);
  while (block && /^(inline|contents|ruby)/.test(getComputedStyle(block).display)) block = parentOf(block);
  return block;
}

function sizeOf(text: Text): number {
  const parent = parentOf(text);
  return parent ? Number.parseFloat(getComputedStyle(parent).fontSize) : 0;
}

/** A line goes on into all that stands in an element, but not into a box of its own. */
export function isStruckIn(style: CSSStyleDeclaration, isStruckAround: boolean): boolean {
  if (style.textDecorationLine.includes("line-through")) return true;
  // Each value costs time, and few pages strike out much.
  if (!isStruckAround) return false;
  const { display, position, float } = style;
  return !display.startsWith("inline-") && float === "none" && !/absolute|fixed/.test(position);
}
