import { labelOf } from "./elementNames.page.ts";
import { isChoice, isSpoken, type PageReading, tellsMoment, wordsBeside } from "./readPage.page.ts";

type Texts = PageReading["texts"];
/** By place. */
type Seen = ReadonlyMap<string, string>;

/** The largest part of the page that holds an element and no other of its name. */
export interface Row {
  part: Element;
  /** In the page's tree. */
  place: string;
  /** What else it says. */
  words: string;
  /** What stands around it, the nearest first. */
  titles: string;
  /** Where all that stands, but for what belongs to others of that name, and what follows at the end of the page. */
  around: string[];
  /** Of all of that name. Where its words stand, too. */
  rows: { part: Element; place: string; texts: string[]; words: string }[];
}

/** A heading above may have many, and what was done before it stands in between. */
const [MOST_ABOVE, MOST_BELOW] = [12, 5];
const MOST_LEVELS = 3;

/** Of which nothing but that part counts. */
export function rowOf(part: Element, place: string): Row {
  return { part, place, words: "", titles: "", around: [], rows: [] };
}

export function ancestorsOf(element: Element): Element[] {
  const ancestors: Element[] = [];
  for (let above = element.parentElement; above; above = above.parentElement) ancestors.push(above);
  return ancestors;
}

/** Of those that have namesakes among all. */
export function rowsOf(elements: Element[], all: Element[], reading: PageReading): Map<Element, Row> {
  const wanted = new Set(elements);
  const groups = [...Map.groupBy(all, labelOf).values()].filter(({ length }) => length > 1);
  return new Map(groups.flatMap((group) => rowsAmong(group, wanted, reading)));
}

function rowsAmong(namesakes: Element[], wanted: Set<Element>, reading: PageReading): [Element, Row][] {
  if (!namesakes.some((it) => wanted.has(it))) return [];
  const { texts, spans } = reading;
  const counts = new Map<Element, number>();
  for (const holder of namesakes.flatMap((it) => [it, ...ancestorsOf(it)])) {
    counts.set(holder, (counts.get(holder) ?? 0) + 1);
  }
  const spanOf = (part: Element) => spans.get(part) ?? { place: "", from: 0, to: 0 };
  const rows = namesakes.map((element) => {
    const part = [element, ...ancestorsOf(element)].findLast((it) => counts.get(it) === 1) ?? element;
    const { place, from, to } = spanOf(part);
    const own = texts.slice(from, to).map(([where]) => where);
    return { element, part, place, texts: own, words: wordsBeside(element, part, reading) };
  });

  /** In its parent, apart from what holds any of them: what stands before each of these, and at last after them. */
  function textsBeside(part: Element, parent: Element): { before: Texts[]; after: Texts[] } {
    const found: Texts[] = [];
    let before: Texts[] = [];
    let { from } = spanOf(parent);
    const holders = [...parent.children].filter((child) => counts.has(child) && spans.has(child));
    // A component shows what it is given in an order of its own.
    for (const child of holders.sort((one, other) => spanOf(one).from - spanOf(other).from)) {
      found.push(texts.slice(from, spanOf(child).from));
      if (child === part) before = found.splice(0);
      if (child === part && parent === document.body) return { before, after: [] };
      from = spanOf(child).to;
    }
    return { before, after: [...found, texts.slice(from, spanOf(parent).to)] };
  }

  return rows.flatMap(({ element, part, place, words }): [Element, Row][] => {
    if (!wanted.has(element)) return [];
    const path = [part, ...ancestorsOf(part)].filter((it) => document.body.contains(it));
    const beside = path.slice(1).map((parent, index) => textsBeside(path[index] ?? part, parent));
    const levels = beside.map(({ before, after }) => [...before, ...after].flat());
    const titles = beside.map(titleOf).filter(Boolean).slice(0, MOST_LEVELS).join(" · ");
    const around = levels.flat().map(([where]) => where);
    return [[element, { part, place, words, titles, around, rows }]];
  });
}

export const hasMoved = ({ listed, texts }: { listed: Row; texts: Seen }, reading: PageReading) =>
  movedRows(listed.rows, texts, reading).has(listed.place);

/**
 * The places of a list's rows into which the page has drawn others of them. Apart from what several rows have said, such a
 * one agrees less with itself than with what stood, or now stands, in another place. One that opens or closes only says
 * more or less.
 */
export function movedRows(rows: Row["rows"], seen: Seen, { texts, spans }: PageReading): ReadonlySet<string> {
  // Some pages draw all rows anew, in the same places.
  const places = new Map([...spans.values()].map((span) => [span.place, span]));
  const before = rows.map((row) => tellingOf(row.texts.map((it) => [it, seen.get(it) ?? ""])));
  const times = Map.groupBy(before.flat(), (text) => text);
  const isCommon = (text: string) => times.get(text)?.[1] !== undefined;
  const now = rows.map((row) => {
    const { from, to } = spans.get(row.part) ?? places.get(row.place) ?? { from: 0, to: 0 };
    return tellingOf(texts.slice(from, to)).filter((text) => !isCommon(text));
  });
  const sayNow = Map.groupBy(
    now.flatMap((all, row) => all.map((text) => ({ row, text }))),
    (it) => it.text,
  );
  const agreements = before.map((all) => {
    const was = all.filter((text) => !isCommon(text));
    const shared = Map.groupBy(
      was.flatMap((text) => sayNow.get(text) ?? []),
      (it) => it.row,
    );
    return new Map([...shared].map(([to, { length }]) => [to, length / Math.min(was.length, now[to]?.length ?? 0)]));
  });
  const moved = agreements.flatMap((all, from) =>
    [...all].flatMap(([to, agreement]) => [from, to].filter((own) => agreement > (agreements[own]?.get(own) ?? 0))),
  );
  return new Set(moved.flatMap((row) => rows[row]?.place ?? []));
}

/** What is chosen, and how long ago something was, may change in any row. */
const tellingOf = (texts: Texts) => [
  ...new Set(texts.flatMap(([place, text]) => (!text || tellsMoment(place) || isChoice(text) ? [] : text))),
];

/** What stands nearest above and below: nothing in the page says whether its titles are the ones or the others. */
function titleOf({ before, after }: { before: Texts[]; after: Texts[] }): string {
  const above = before.map(spokenIn).findLast(({ length }) => length > 0) ?? [];
  const below = after.map(spokenIn).find(({ length }) => length > 0) ?? [];
  const [up, down] = [above.slice(-MOST_ABOVE), below.slice(0, MOST_BELOW)].map((words) => words.join(" "));
  return [up && `↑ ${up}`, down && `↓ ${down}`].filter(Boolean).join(" ");
}

const spokenIn = (texts: Texts) => texts.flatMap(([place, text]) => (isSpoken(place) ? text : []));
