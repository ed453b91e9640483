import { labelOf } from "./elementNames.page.ts";
import { isSpoken, isWithin, type PageReading, textsIn, wordsBeside } from "./readPage.page.ts";

/** A part of the page around an element. */
interface Part {
  /** In the page's tree. */
  place: string;
  /** How far up from the element. */
  height: number;
}

/** The part of the page that tells an element from others of its name. */
export interface Row extends Part {
  /** No other of that name is in it. */
  isOwn: boolean;
  /** What stands beside the element. */
  words: string;
  /** The nearest part around it with words besides such rows, as an order has its number. */
  block: Part;
  /** The first of them. */
  blockWords: string;
  /** The places of all such rows that hold no other. */
  all: string[];
}

const MOST_WORDS = 5;
const BODY: Part = { place: "", height: Number.POSITIVE_INFINITY };
/** For an element that is alone of its name, or told from the others by nothing less. */
export const WHOLE_PAGE: Row = { ...BODY, isOwn: false, words: "", block: BODY, blockWords: "", all: [] };

export const isWholePage = ({ height }: Part) => height === BODY.height;

/** Whether a text there is the row's, or its block's and no row's. The page as such has too many to be a block. */
export const isToldBy = ({ place, block, all }: Row, text: string) =>
  isWithin(text, place) ||
  (!isWholePage(block) && isWithin(text, block.place) && !all.some((row) => isWithin(text, row)));

export function partAbove(element: Element, { height }: Part): Element {
  return (height === 0 ? element : ancestorsOf(element)[height - 1]) ?? document.body;
}

export function ancestorsOf(element: Element): Element[] {
  const ancestors: Element[] = [];
  for (let above = element.parentElement; above; above = above.parentElement) ancestors.push(above);
  return ancestors;
}

/** Of each element that has namesakes. */
export function rowsOf(elements: Element[], reading: PageReading): Map<Element, Row> {
  const groups = [...Map.groupBy(elements, labelOf).values()].filter(({ length }) => length > 1);
  return new Map(groups.flatMap((namesakes) => [...rowsAmong(namesakes, reading)]));
}

function rowsAmong(namesakes: Element[], reading: PageReading): Map<Element, Row> {
  const counts = new Map<Element, number>();
  for (const above of namesakes.flatMap(ancestorsOf)) counts.set(above, (counts.get(above) ?? 0) + 1);
  const largestOwn = (it: Element) => ancestorsOf(it).findLast((above) => counts.get(above) === 1) ?? it;
  const parts = new Map(namesakes.map((it) => [it, largestOwn(it)]));
  const rows = withBlocks(parts, reading);
  const groups = Map.groupBy(parts, ([, part]) => JSON.stringify([...textsIn(part, reading)]));
  const alike = [...groups.values()].filter(({ length }) => length > 1).flat();
  // Bare icons and the like are told apart by what lies around them.
  const wide = alike.map(([it]): [Element, Element] => [it, partAbove(it, rows.get(it)?.block ?? BODY)]);
  for (const [element, row] of withBlocks(new Map(wide), reading)) {
    const { words, blockWords } = rows.get(element) ?? WHOLE_PAGE;
    rows.set(element, { ...row, isOwn: false, words: [words, blockWords].filter(Boolean).join(" · ") });
  }
  return rows;
}

function withBlocks(parts: Map<Element, Element>, reading: PageReading): Map<Element, Row> {
  const { texts, spans } = reading;
  const spanOf = (part: Element) => spans.get(part) ?? { place: BODY.place, from: 0, to: 0 };
  const distinct = [...new Set(parts.values())];
  const innermost = distinct.filter((part) => !distinct.some((it) => it !== part && part.contains(it))).map(spanOf);
  const isInRow = texts.map(() => false);
  for (const { from, to } of innermost) isInRow.fill(true, from, to);
  const known = new Map<Element, string[]>();
  const ownWordsOf = (part: Element): string[] => {
    const { from, to } = spanOf(part);
    const own = () => texts.slice(from, to).filter(([place], index) => isSpoken(place) && !isInRow[from + index]);
    const words = known.get(part) ?? own().map(([, text]) => text);
    known.set(part, words);
    return words;
  };
  const rowFrom = ([element, part]: [Element, Element]): [Element, Row] => {
    const partOf = (it: Element): Part =>
      it === document.body ? BODY : { place: spanOf(it).place, height: ancestorsOf(element).indexOf(it) + 1 };
    const isBlock = (it: Element) => it === document.body || ownWordsOf(it).length > 0;
    const block = ancestorsOf(part).find(isBlock) ?? document.body;
    const blockWords = block === document.body ? [] : ownWordsOf(block).slice(0, MOST_WORDS);
    const row = { isOwn: true, words: wordsBeside(element, part, reading), blockWords: blockWords.join(" ") };
    return [element, { ...partOf(part), ...row, block: partOf(block), all: innermost.map(({ place }) => place) }];
  };
  return new Map([...parts].map(rowFrom));
}
