import { ROWS } from "#shared/cellsByRow.page.ts";
import { ancestorsOf, childrenOf, holds, isElement, isText, parentOf } from "#shared/shownTree.page.ts";
import { controlsOnPage, INTERACTIVE, OVERLAY } from "../reading/controlsOnPage.page.ts";
import { labelOf } from "../reading/elementNames.page.ts";
import { type PageReading, type ReadText, textsIn, wordsOf } from "../reading/readPage.page.ts";
import { roleOf } from "../reading/roleOf.page.ts";
import { holdsTable, partsOfRow } from "../reading/tableRows.page.ts";

/** A control, or what else lies at a point, with what tells it from others of its name. */
export interface Seen {
  element: Element;
  label: string;
  /** The innermost list item, table row, card or other box around it that says more than itself, among others of that kind. */
  row?: Element;
  /** What holds all of its rows. */
  list?: Element;
  /** Its place in the list, from 1 on, when it has namesakes. */
  place?: number;
  /** What belongs to several rows, such as an order's number above its items. Without a row, the headings above it. */
  titles: Element[];
}

/** Of minutes, visitors or pieces: "5 min ago", "3分钟前". */
const COUNT = /(?<!\d)\d\d?(?=\s+\p{L}|\p{Script=Han})/gu;
const HEADINGS = "h1, h2, h3, h4, h5, h6, [role=heading]";

/** Some among all controls of the page. */
export function seenAmong(wanted: Element[], reading: PageReading, all = controlsOnPage()): Seen[] {
  // Some pages count their rows in these names, too.
  const nameOf = (it: Element) => labelOf(it).replace(/\b\d\d?\b/, "") || labelOf(it) || roleOf(it);
  const names = new Set(wanted.map(nameOf));
  const groups = [...Map.groupBy(new Set([...all, ...wanted]), nameOf)].filter(([name]) => names.has(name));
  const seenIn = new Map(groups.map(([name, namesakes]) => [name, tellApart(namesakes, reading)]));
  return wanted.flatMap((it) => seenIn.get(nameOf(it))?.(it) ?? []);
}

function tellApart(namesakes: Element[], reading: PageReading): (it: Element) => Seen {
  /** How many of them each part of the page holds. */
  const counts = new Map<Element, number>();
  const holders = namesakes.flatMap((it) => [it, ...ancestorsOf(it)]);
  for (const holder of holders) counts.set(holder, (counts.get(holder) ?? 0) + 1);
  return (element) => ({ element, label: labelOf(element), ...rowOf(element, namesakes, counts, reading) });
}

/** Its row, then what stands above that. Without a row only the headings. */
const partsAround = ({ row, titles }: Seen, reading: PageReading) =>
  row ? [...partsOfRow(row, reading), ...titles] : titles;

export const textsAround = (seen: Seen, reading: PageReading) =>
  partsAround(seen, reading).flatMap((it) => textsIn(it, reading));

/** What nothing else in its list says, such as an order's number. Its place there isn't its own, nor is its age. */
export function ownTexts(seen: Seen, reading: PageReading): ReadText[] {
  const around = new Set(textsAround(seen, reading));
  const lists = [seen.list, ...partsAround(seen, reading).map(parentOf)].flatMap((it) => it ?? []);
  const others = lists.flatMap((it) => textsIn(it, reading)).filter((it) => !around.has(it));
  const withoutCount = ({ text }: ReadText) => text.replace(COUNT, "");
  const said = new Set(others.map(withoutCount));
  const isOwn = (it: ReadText) => Number(it.text.replace(/\D/g, "")) !== seen.place && !said.has(withoutCount(it));
  const own = [...around].filter((it) => isOwn(it) && isOffered(it));
  // A title alone is that of other rows, too.
  const titles = new Set(seen.titles.flatMap((it) => textsIn(it, reading)));
  return seen.row && own.every((it) => titles.has(it)) ? [] : own;
}

/** Another country has other regions. */
const isOffered = ({ source, text }: ReadText) =>
  !(source instanceof HTMLSelectElement) || [...source.options].some(({ label }) => label.trim() === text);

/** For the user and the model: the row, or the headings, and what else is given, apart from the control itself. */
export function wordsBeside(seen: Seen, reading: PageReading, more: Element[] = [], first: Element[] = []): string {
  const own = new Set(textsIn(seen.element, reading));
  const textsOf = (parts: Element[]) => parts.flatMap((it) => textsIn(it, reading));
  // As many tooltips, which repeat what stands there. An empty field's hint says nothing of what it is about.
  const isSaidAgain = (it: ReadText) => {
    const inside = isElement(it.source) ? textsIn(it.source, reading) : [];
    return wordsOf(inside.slice(inside.indexOf(it) + 1)).includes(it.text);
  };
  const told = new Set([...textsOf(first), ...textsAround(seen, reading), ...textsOf(more)]);
  return wordsOf([...told].filter((it) => !own.has(it) && it.kind !== "placeholder" && !isSaidAgain(it)));
}

/** By which it may be named: its row or, without one, also all that stands under the same heading or in the same dialog. */
export function wordsAbout(seen: Seen, reading: PageReading): string {
  const around = textsAround(seen, reading);
  if (seen.row) return wordsOf(around);
  const { from, to } = reading.spans.get(seen.element) ?? { from: 0, to: 0 };
  const starts = [...reading.spans].flatMap(([it, span]) => (it.matches(`${HEADINGS}, ${OVERLAY}`) ? span.from : []));
  const above = starts.findLast((start) => start <= from);
  // A button may stand above all that it saves.
  const below = above === undefined ? undefined : starts.find((start) => start >= to);
  return wordsOf([...new Set([...around, ...reading.texts.slice(above, below)])]);
}

const partsOf = (element: Element | null) => (element ? childrenOf(element).filter(isElement) : []);

function rowOf(control: Element, namesakes: Element[], counts: ReadonlyMap<Element, number>, reading: PageReading) {
  const path = [control, ...ancestorsOf(control)];
  // A dialog's buttons are none of those behind it.
  const dialog = path.findIndex((it) => it.matches(OVERLAY));
  const tells = (it: Element) => textsIn(it, reading).length + it.querySelectorAll("img").length;
  const isRow = (it: Element) => isItem(it, reading) || (tells(it) > tells(control) && isOneOfMany(it, counts));
  const row = path.slice(1, dialog).find(isRow);
  // What a plain box says isn't its name.
  const itself = control.matches(INTERACTIVE) ? [] : [control];
  const headings = row && (namesakes.length > 1 || isItem(row, reading)) ? [] : headingsAbove(control, reading);
  if (!row) return { titles: [...itself, ...headings] };
  const around = path.slice(path.indexOf(row) + 1);
  const list = around.find((it) => counts.get(it) === namesakes.length);
  // What stands below may count what is chosen.
  const isAbove = (it: Element) => (reading.spans.get(it)?.to ?? Infinity) <= (reading.spans.get(row)?.from ?? 0);
  // Nor is another row a title.
  const isTitle = (it: Element) => isAbove(it) && !counts.has(it) && (!it.matches(ROWS) || hasOneCell(it));
  const boxes = around.slice(0, list && around.indexOf(list));
  const inCard = boxes.flatMap(partsOf).filter(isTitle);
  const title = list && titlesIn(partsOf(list), counts).findLast(isAbove);
  const rows = partsOf(parentOf(row)).filter((it) => counts.has(it));
  const place = namesakes.length > 1 ? rows.indexOf(row) + 1 : undefined;
  return { row, list, place, titles: [title ?? [], inCard, headings].flat() };
}

/** Not the row of a table that lays out the page. */
export const isItem = (it: Element, reading: PageReading) =>
  it.matches("li, [role=listitem], [role=row]") || (it.matches("tr") && !holdsTable(it, reading));

/**
 * A box with neighbours of its kind. They have such a control, too, or are built alike: only one order of a list may still have
 * that. The cell of a table says too little.
 */
function isOneOfMany(box: Element, counts: ReadonlyMap<Element, number>): boolean {
  const { localName, className, classList, childElementCount: size, firstElementChild: first } = box;
  const isKin = (it: Element) =>
    it.matches(localName) && (!className || [...classList].some((name) => it.classList.contains(name)));
  const isPlain = first && !box.querySelector(`${HEADINGS}, input, select, textarea`);
  const isBuiltAlike = (it: Element) =>
    it.className === className &&
    it.firstElementChild?.localName === first?.localName &&
    Math.abs(it.childElementCount - size) < 2;
  const isLike = (it: Element) => it !== box && isKin(it) && (counts.has(it) || (isPlain && isBuiltAlike(it)));
  return !box.matches("td") && partsOf(parentOf(box)).some(isLike);
}

/** Some lists have titles between their rows. One above all of them tells none apart, and may count them. */
function titlesIn(list: Element[], counts: ReadonlyMap<Element, number>): Element[] {
  const isTitle = (it: Element) => !counts.has(it) && (it.matches(HEADINGS) || hasOneCell(it));
  const [first, last] = [list.findIndex((it) => counts.has(it)), list.findLastIndex((it) => counts.has(it))];
  return list.slice(first, last).some(isTitle) ? list.filter(isTitle) : [];
}

const hasOneCell = (row: Element) =>
  row.matches(ROWS) && [...row.children].filter((cell) => cell.textContent.trim()).length === 1;

/** Those under which it stands, the nearest first. */
export function headingsAbove(control: Element, reading: PageReading): Element[] {
  const { spans } = reading;
  const found: Element[] = [];
  const start = spans.get(control)?.from ?? 0;
  const headings = () => [...spans.keys()].filter((it) => it.matches(HEADINGS)).reverse();
  reading.partsUnder ??= new Map(headings().map((it) => [it, partOf(it, reading)]));
  for (const [heading, part] of reading.partsUnder) {
    const isAbove = (spans.get(heading)?.to ?? 0) <= start || holds(heading, control);
    const isOuter = found.every((inner) => levelOf(heading) < levelOf(inner));
    if (isAbove && isOuter && holds(part, control)) found.push(heading);
  }
  return found;
}

/** A heading tells of what it shares a box with: that of a card, or of a list to the side, of nothing else. */
const partOf = (heading: Element, reading: PageReading) =>
  ancestorsOf(heading).find((box) =>
    textsIn(box, reading).some(({ source }) => isText(source) && !holds(heading, source)),
  ) ?? document.documentElement;

const levelOf = (heading: Element) => Number(heading.ariaLevel ?? heading.localName.slice(1)) || 2;
