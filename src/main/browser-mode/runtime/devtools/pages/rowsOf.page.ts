import { ROWS } from "#shared/cellsByRow.page.ts";
import { childrenOf, parentOf } from "#shared/shownTree.page.ts";
import { labelOf } from "./elementNames.page.ts";

/** What tells a control from others of its name. */
export interface Row {
  /** The list item, table row or card in which it stands alone. */
  part?: Element;
  /** What belongs to several of them, such as an order's number above its items. Without a row, the headings above it. */
  titles: Element[];
  hasNamesakes: boolean;
}

const ITEMS = `li, [role=listitem], [role=row], tr:not(:has(table))`;
export const HEADINGS = "h1, h2, h3, h4, h5, h6, [role=heading]";

/** As they are shown: a component has places for what it is given. */
export function ancestorsOf(element: Element): Element[] {
  const ancestors: Element[] = [];
  for (let above = parentOf(element); above; above = parentOf(above)) ancestors.push(above);
  return ancestors;
}

const partsOf = (element: Element | null) =>
  element ? childrenOf(element).filter((node): node is Element => node instanceof Element) : [];

/** Of some among all controls of the page. */
export function rowsOf(wanted: Element[], all: Element[]): Map<Element, Row> {
  const groups = [...Map.groupBy(all, labelOf).values()];
  return new Map(groups.flatMap((namesakes) => rowsAmong(namesakes, new Set(wanted))));
}

function rowsAmong(namesakes: Element[], wanted: ReadonlySet<Element>): [Element, Row][] {
  /** How many of them each part of the page holds. */
  const counts = new Map<Element, number>();
  for (const holder of namesakes.flatMap((it) => [it, ...ancestorsOf(it)])) {
    counts.set(holder, (counts.get(holder) ?? 0) + 1);
  }
  const hasNamesakes = namesakes.length > 1;
  return namesakes
    .filter((it) => wanted.has(it))
    .map((control) => {
      const path = [control, ...ancestorsOf(control)];
      const alone = path.filter((it) => counts.get(it) === 1);
      const items = alone.filter((it) => it.matches(ITEMS));
      // A menu's item may hold a menu.
      const part = items.at(hasNamesakes ? -1 : 0) ?? alone.slice(1).findLast((it) => isCard(it, counts));
      if (!part) return [control, { titles: headingsAbove(control), hasNamesakes }];
      const around = path.slice(path.indexOf(part) + 1);
      const top = around.findIndex((it) => counts.get(it) === namesakes.length);
      const inCard = around.slice(0, top).flatMap((it) => partsOf(it).filter((child) => !counts.has(child)));
      const list = around[top];
      const title = list && titleAmong(partsOf(list), path, counts);
      return [control, { part, titles: title ? [title, ...inCard] : inCard, hasNamesakes }];
    });
}

/** One of several of a kind. */
function isCard(part: Element, counts: ReadonlyMap<Element, number>): boolean {
  const isLike = (other: Element) =>
    other !== part &&
    counts.has(other) &&
    other.localName === part.localName &&
    (part.classList.length === 0 || [...part.classList].some((name) => other.classList.contains(name)));
  return partsOf(parentOf(part)).some(isLike);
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
function headingsAbove(control: Element): Element[] {
  const found: Element[] = [];
  for (const heading of [...document.querySelectorAll(HEADINGS)].reverse()) {
    const isAbove = heading.compareDocumentPosition(control) & Node.DOCUMENT_POSITION_FOLLOWING;
    const isOuter = found.every((inner) => levelOf(heading) < levelOf(inner));
    if (isAbove && isOuter && partOf(heading)?.contains(control)) found.push(heading);
  }
  return found;
}

/** A heading tells of what it shares a box with: that of a card, or of a list to the side, of nothing else. */
function partOf(heading: Element): Element | null {
  const box = heading.parentElement;
  return box?.textContent.trim() === heading.textContent.trim() ? partOf(box) : box;
}

const levelOf = (heading: Element) => Number(heading.ariaLevel ?? heading.localName.slice(1)) || 2;
