import { ROWS } from "#shared/cellsByRow.page.ts";
import { ancestorsOf, childrenOf, holdersOf, isElement, parentOf } from "#shared/shownTree.page.ts";
import { controlsOnPage } from "../reading/controlsOnPage.page.ts";
import { labelOf } from "../reading/elementNames.page.ts";
import { type PageReading, type ReadText, textsIn, wordsOf } from "../reading/readPage.page.ts";
import { roleOf } from "../reading/roleOf.page.ts";
import { partsOfRow } from "../reading/tableRows.page.ts";

/** A control, or what else lies at a point, with what tells it from others of its name. */
export interface Seen {
  element: Element;
  label: string;
  /** The card or plain box in which it stands alone among its like, or its list item or table row. */
  row?: Element;
  /** Its place in the list, from 1 on, when it has namesakes. */
  place?: number;
  /** What belongs to several rows, such as an order's number above its items. Without a row, the headings above it. */
  titles: Element[];
}

const ITEMS = `li, [role=listitem], [role=row], tr:not(:has(table))`;
const HEADINGS = "h1, h2, h3, h4, h5, h6, [role=heading]";

/** Some among all controls of the page. */
export function seenAmong(wanted: Element[], all = controlsOnPage()): Seen[] {
  const seen = new Map<Element, Seen>();
  // Some pages count their rows in these names, too.
  const nameOf = (it: Element) => labelOf(it).replace(/\b\d\d?\b/, "") || labelOf(it) || roleOf(it);
  for (const namesakes of Map.groupBy(new Set([...all, ...wanted]), nameOf).values()) {
    /** How many of them each part of the page holds. */
    const counts = new Map<Element, number>();
    for (const holder of namesakes.flatMap((it) => [it, ...ancestorsOf(it)])) {
      counts.set(holder, (counts.get(holder) ?? 0) + 1);
    }
    for (const element of namesakes.filter((it) => wanted.includes(it))) {
      seen.set(element, { element, label: labelOf(element), ...rowOf(element, namesakes, counts) });
    }
  }
  return wanted.flatMap((it) => seen.get(it) ?? []);
}

/** The texts of its row, then those above that. Without a row only the headings. */
export const textsAround = ({ row, titles }: Seen, reading: PageReading) =>
  [...(row ? partsOfRow(row, reading) : []), ...titles].flatMap((it) => textsIn(it, reading));

export const wordsBeside = (seen: Seen, reading: PageReading) => wordsOf(textsBeside(seen, reading));

/** For the user and the model: the row, or the headings, and what else is given, apart from the control itself. */
export function textsBeside(seen: Seen, reading: PageReading, more: Element[] = [], first: Element[] = []): ReadText[] {
  const own = new Set(textsIn(seen.element, reading));
  const textsOf = (parts: Element[]) => parts.flatMap((it) => textsIn(it, reading));
  const told = new Set([...textsOf(first), ...textsAround(seen, reading), ...textsOf(more)]);
  return [...told].filter((text) => !own.has(text));
}

/** All that stands under the same heading, or on the whole page. */
export function wordsUnderHeading({ element }: Seen, { texts, spans }: PageReading): string {
  const own = spans.get(element) ?? { from: 0, to: 0 };
  const headings = [...spans].flatMap(([it, span]) => (it.matches(HEADINGS) ? span.from : []));
  const above = headings.findLast((from) => from <= own.from);
  const next = headings.find((from) => from >= own.to);
  return wordsOf(above === undefined ? texts : texts.slice(above, next));
}

const partsOf = (element: Element | null) => (element ? childrenOf(element).filter(isElement) : []);

function rowOf(control: Element, namesakes: Element[], counts: ReadonlyMap<Element, number>) {
  const path = [control, ...ancestorsOf(control)];
  const row = path.slice(1).findLast((it) => isCard(it, counts)) ?? path.find((it) => it.matches(ITEMS));
  if (!row) return { titles: headingsAbove(control) };
  const around = path.slice(path.indexOf(row) + 1);
  const list = around.find((it) => counts.get(it) === namesakes.length);
  const inCard = around
    .slice(0, list && around.indexOf(list))
    .flatMap(partsOf)
    .filter((it) => !counts.has(it));
  const title = list && titleAmong(partsOf(list), path, counts);
  const first = namesakes.findIndex((it) => parentOf(row)?.contains(it));
  const place = namesakes.length > 1 ? namesakes.indexOf(control) - first + 1 : undefined;
  return { row, place, titles: title ? [title, ...inCard] : inCard };
}

/** One of several of a kind, with one of the controls in each. The cell of a table says too little. */
function isCard(part: Element, counts: ReadonlyMap<Element, number>): boolean {
  if (counts.get(part) !== 1 || part.matches("td")) return false;
  const names = [...part.classList];
  const isLike = (it: Element) =>
    it.localName === part.localName && (names.length === 0 || names.some((name) => it.classList.contains(name)));
  return partsOf(parentOf(part)).some((it) => it !== part && counts.has(it) && isLike(it));
}

/** Some lists have titles between their rows. One above all of them tells none apart, and may count them. */
function titleAmong(children: Element[], path: Element[], counts: ReadonlyMap<Element, number>): Element | undefined {
  const isTitle = (it: Element) => !counts.has(it) && (it.matches(HEADINGS) || hasOneCell(it));
  const first = children.findIndex((it) => counts.has(it));
  const last = children.findLastIndex((it) => counts.has(it));
  if (!children.slice(first, last).some(isTitle)) return undefined;
  const own = children.findIndex((it) => path.includes(it));
  return children.slice(0, own).findLast(isTitle);
}

const hasOneCell = (row: Element) =>
  row.matches(ROWS) && [...row.children].filter((cell) => cell.textContent.trim()).length === 1;

/** Those under which it stands, the nearest first. */
export function headingsAbove(control: Element): Element[] {
  const found: Element[] = [];
  const [holder] = holdersOf(control);
  for (const heading of [...document.querySelectorAll(HEADINGS)].reverse()) {
    const isAbove = heading.compareDocumentPosition(holder) & Node.DOCUMENT_POSITION_FOLLOWING;
    const isOuter = found.every((inner) => levelOf(heading) < levelOf(inner));
    if (isAbove && isOuter && partOf(heading)?.contains(holder)) found.push(heading);
  }
  return found;
}

/** A heading tells of what it shares a box with: that of a card, or of a list to the side, of nothing else. */
function partOf(heading: Element): Element | null {
  const box = heading.parentElement;
  return box?.textContent.trim() === heading.textContent.trim() ? partOf(box) : box;
}

const levelOf = (heading: Element) => Number(heading.ariaLevel ?? heading.localName.slice(1)) || 2;
