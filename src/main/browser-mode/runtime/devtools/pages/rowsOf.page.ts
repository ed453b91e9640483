import { labelOf } from "./elementNames.page.ts";
import { isSpoken, type PageReading, textsIn, wordsBeside } from "./readPage.page.ts";

type Texts = PageReading["texts"];

/** The part of the page that tells an element from others of its name. */
export interface Row {
  /** In the page's tree. */
  place: string;
  /** How far up from the element. */
  height: number;
  /** No other of that name is in it. */
  isOwn: boolean;
  /** What the agent is told to stand beside the element. */
  words: string;
  /** Where all stands that a reader passes on the way there, such as an order's number, but for others' rows. */
  above: string[];
  /** The nearest of it. */
  titles: string;
}

const MOST_WORDS = 5;
const MOST_LEVELS = 3;
/** For an element that is alone of its name, or told from the others by nothing less. */
export const WHOLE_PAGE: Row = { place: "", height: Infinity, isOwn: false, words: "", above: [], titles: "" };

export const isWholePage = ({ height }: Row) => height === WHOLE_PAGE.height;

export function partAbove(element: Element, { height }: Row): Element {
  return (height === 0 ? element : ancestorsOf(element)[height - 1]) ?? document.body;
}

export function ancestorsOf(element: Element): Element[] {
  const ancestors: Element[] = [];
  for (let above = element.parentElement; above; above = above.parentElement) ancestors.push(above);
  return ancestors;
}

/** Of those that have namesakes among all. */
export function rowsOf(elements: Element[], all: Element[], reading: PageReading): Map<Element, Row> {
  const wanted = new Set(elements);
  const groups = [...Map.groupBy(all, labelOf).values()].filter(
    (group) => group.length > 1 && group.some((it) => wanted.has(it)),
  );
  return new Map(groups.flatMap((group) => new Namesakes(group, reading).rows(wanted)));
}

class Namesakes {
  /** How many of them each element holds. */
  private readonly counts = new Map<Element, number>();
  private readonly levels = new Map<Element, Texts[]>();
  private readonly keys = new Map<Element, number>();
  private readonly ids = new Map<string, number>();

  constructor(
    private readonly elements: Element[],
    private readonly reading: PageReading,
  ) {
    for (const holder of elements.flatMap((it) => [it, ...ancestorsOf(it)])) {
      this.counts.set(holder, (this.counts.get(holder) ?? 0) + 1);
    }
  }

  rows(wanted: Set<Element>): [Element, Row][] {
    const parts = this.elements.map((element) => {
      const part = [element, ...ancestorsOf(element)].findLast((it) => this.counts.get(it) === 1) ?? element;
      return { element, part, content: JSON.stringify([...textsIn(part, this.reading)]) };
    });
    const isInPart = this.reading.texts.map(() => false);
    for (const { part } of parts) isInPart.fill(true, this.spanOf(part).from, this.spanOf(part).to);
    const hasMore = (it: Element) => {
      const next = isInPart.indexOf(false, this.spanOf(it).from);
      return it === document.body || (next >= 0 && next < this.spanOf(it).to);
    };
    const groups = [...Map.groupBy(parts, ({ content }) => content).values()];
    return groups.flatMap((group) => {
      const shown = group.filter(({ element }) => wanted.has(element));
      if (group.length === 1) return shown.map(({ element, part }) => [element, this.rowFrom(element, part)]);
      const alike = Map.groupBy(group, ({ part }) => this.keyAbove(part));
      return shown.map(({ element, part }): [Element, Row] => {
        const row = this.rowFrom(element, part);
        const tellAll = (...words: string[]) => words.filter(Boolean).join(" · ");
        if (alike.get(this.keyAbove(part))?.length === 1)
          return [element, { ...row, words: tellAll(row.words, row.titles) }];
        // Bare icons of one line, say, or those at its beginning.
        const around = ancestorsOf(part).find(hasMore) ?? document.body;
        const { from, to } = this.spanOf(around);
        const beside = startOf(this.reading.texts.slice(from, to).filter((_text, index) => !isInPart[from + index]));
        const wide = this.rowFrom(element, around);
        return [element, { ...wide, isOwn: false, words: tellAll(row.words, beside, wide.titles) }];
      });
    });
  }

  /** The same for those with the same texts above them. */
  private keyAbove(part: Element): number {
    const parent = part.parentElement;
    if (!parent || part === document.body) return 0;
    const higher = this.keys.get(parent) ?? this.keyAbove(parent);
    this.keys.set(parent, higher);
    const texts = JSON.stringify([higher, ...this.textsBefore(part, parent).map(([, text]) => text)]);
    const key = this.ids.get(texts) ?? this.ids.size + 1;
    this.ids.set(texts, key);
    return key;
  }

  private rowFrom(element: Element, part: Element): Row {
    if (part === document.body) return WHOLE_PAGE;
    const levels = this.levelsAbove(part);
    const titles = levels.map(startOf).filter(Boolean).slice(0, MOST_LEVELS);
    return {
      place: this.spanOf(part).place,
      height: ancestorsOf(element).indexOf(part) + 1,
      isOwn: true,
      words: wordsBeside(element, part, this.reading),
      above: levels.flat().map(([place]) => place),
      titles: titles.join(" · "),
    };
  }

  /** The nearest first. */
  private levelsAbove(part: Element): Texts[] {
    const parent = part.parentElement;
    if (!parent || part === document.body) return [];
    const higher = this.levels.get(parent) ?? this.levelsAbove(parent);
    this.levels.set(parent, higher);
    return [this.textsBefore(part, parent), ...higher];
  }

  private textsBefore(part: Element, parent: Element): Texts {
    const { texts } = this.reading;
    const before: Texts = [];
    let { from } = this.spanOf(parent);
    for (const child of parent.children) {
      if (child === part) break;
      if (!this.counts.has(child) || !this.reading.spans.has(child)) continue;
      before.push(...texts.slice(from, this.spanOf(child).from));
      from = this.spanOf(child).to;
    }
    return [...before, ...texts.slice(from, this.spanOf(part).from)];
  }

  private spanOf(part: Element) {
    return this.reading.spans.get(part) ?? { place: WHOLE_PAGE.place, from: 0, to: 0 };
  }
}

function startOf(texts: Texts): string {
  const spoken = texts.filter(([place]) => isSpoken(place)).slice(0, MOST_WORDS);
  return spoken.map(([, text]) => text).join(" ");
}
