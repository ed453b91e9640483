import { CELLS, ROWS } from "#shared/cellsByRow.page.ts";
import { ancestorsOf, childrenOf, closestShown, holds, isElement, isText, parentOf } from "#shared/shownTree.page.ts";
import { controlsOnPage, INTERACTIVE, OPTION, OVERLAY } from "../reading/controlsOnPage.page.ts";
import { labelOf, labelTextOf } from "../reading/elementNames.page.ts";
import { type PageReading, type ReadText, textsIn, wordsOf } from "../reading/readPage.page.ts";
import { roleOf } from "../reading/roleOf.page.ts";
import { partsOfRow } from "../reading/tableRows.page.ts";

/** A control, or what else lies at a point, with what tells it from others of its name. */
export interface Seen {
  element: Element;
  label: string;
  /** Of all that do the same, each in its row. */
  kind: string;
  /** The boxes around it that stand among others like them, from the inside: an item, its order, the list of open ones. */
  rows: Row[];
  /** Of those, the innermost for which others there have such a control, too. */
  row?: Row;
  /** What stands between rows, such as an order's number above its items. Of the only one of its name, also the headings. */
  titles: Element[];
}

export interface Row {
  box: Element;
  list: Element;
  /** From 1 on. */
  place: number;
  /** Of how many. */
  count: number;
  /** How far above the control. */
  height: number;
}

const NO_ROWS = `${CELLS}, table, tbody, ul, ol`;
const ITEMS = `li, [role=listitem], ${ROWS}`;
const BUTTONS = "button, [role=button], [type=button]";
const HEADINGS = "h1, h2, h3, h4, h5, h6, [role=heading]";
/** Of minutes, visitors or pieces: "5 min ago", "3分钟前". */
const COUNT = /(?<![^\s(])\d\d?(?=\s+\p{L})|(?<!\d)\d\d?(?=\p{Script=Han})/gu;

export const seenIn =
  (reading: PageReading) =>
  (element: Element): Seen => {
    // Its name is all that an option says.
    const path = element.matches(OPTION) ? [] : [element, ...ancestorsOf(element)];
    const kind = kindOf(element);
    const holders = element.matches(INTERACTIVE) ? holdersOf(kind, reading) : undefined;
    const rows: Row[] = [];
    let row: Row | undefined;
    for (const [height, box] of path.entries()) {
      if (box.matches(OVERLAY)) break;
      const [list, inner = element] = [parentOf(box), rows.at(-1)?.box];
      if (!list || box.matches(NO_ROWS) || textsOf(box, reading).length <= textsOf(inner, reading).length) continue;
      const like = likeIn({ list, box });
      const others = like.filter((it) => it !== box);
      const isShared = others.some((it) => !holders || holders.has(it));
      // Further out than the row with such a control, a page only lays out its parts.
      const isCard = !row && others.some((it) => buildOf(it) === buildOf(box));
      if (isShared || isCard || box.matches(ITEMS))
        rows.push({ box, list, place: like.indexOf(box) + 1, count: like.length, height });
      if (isShared) row ??= rows.at(-1);
    }
    return { element, label: labelOf(element), kind, rows, row, titles: titlesOf(element, rows, row, reading) };
  };

/** Another one of that name, if it stands in a row like that. */
export function seenLike(seen: Seen, element: Element, reading: PageReading): Seen[] {
  const path = [element, ...ancestorsOf(element)];
  const rows = seen.rows.flatMap((it) => {
    const [box, list] = path.slice(it.height);
    return box?.localName === it.box.localName && list ? { ...it, box, list } : [];
  });
  const row = seen.row && rows[seen.rows.indexOf(seen.row)];
  const titles = titlesOf(element, rows, row, reading);
  return rows.length < seen.rows.length ? [] : [{ ...seen, element, rows, row, titles }];
}

/** Some pages count their rows in these names, too. A dialog's buttons are none of those behind it. */
export function kindOf(it: Element): string {
  // Asking each field for its labels takes time.
  const name = labelOf(it) || (it.id || it.closest("label") ? labelTextOf(it) : "");
  return `${it.closest(OVERLAY)?.localName} ${name.replace(/\b\d\d?\b/, "") || name || roleOf(it)}`;
}

/** What is around the controls of that kind. */
function holdersOf(kind: string, reading: PageReading): Set<Element> {
  reading.holders ??= new Map(
    Array.from(Map.groupBy(controlsOnPage(), kindOf), ([it, controls]) => [it, new Set(controls.flatMap(ancestorsOf))]),
  );
  return reading.holders.get(kind) ?? new Set();
}

const partsOf = (element: Element) => childrenOf(element).filter(isElement);

/** Of the same tag, with a class in common. */
export const likeIn = ({ list, box }: Pick<Row, "list" | "box">) =>
  partsOf(list).filter(
    ({ localName, className, classList }) =>
      localName === box.localName &&
      (className === box.className || [...box.classList].some((name) => classList.contains(name))),
  );

/** Many a row lacks a control that others have. */
const buildOf = (it: Element) =>
  partsOf(it)
    .flatMap((part) => (part.matches(INTERACTIVE) ? [] : part.localName))
    .join();

function titlesOf(element: Element, rows: Row[], row: Row | undefined, reading: PageReading): Element[] {
  const { spans } = reading;
  const between = rows.flatMap(({ box, list }) => {
    // Nor is another row a title.
    const titles = listIn(reading, list).titles.filter((it) => !holdersOf(kindOf(element), reading).has(it));
    const isAbove = (it: Element) => (spans.get(it)?.to ?? Infinity) <= (spans.get(box)?.from ?? 0);
    // One above all rows tells none apart, and may count them.
    return (titles.length > 1 && titles.findLast(isAbove)) || [];
  });
  if (row) return between;
  // A question is about all that it says.
  const dialog = closestShown(element, OVERLAY);
  const question = dialog?.querySelector("input, select, textarea") === null ? [dialog] : [];
  return [...between, ...headingsAbove(element, reading), ...question];
}

const withoutCount = ({ text }: ReadText) => text.replace(COUNT, "");

function listIn(reading: PageReading, list: Element) {
  const known = reading.lists?.get(list) ?? {
    titles: partsOf(list).filter(isTitle),
    said: Map.groupBy(textsIn(list, reading), withoutCount),
  };
  reading.lists = (reading.lists ?? new Map()).set(list, known);
  return known;
}

/** A heading, or a table's row with one text in it. */
const isTitle = (it: Element) =>
  it.matches(HEADINGS) || (it.matches(ROWS) && [...it.children].filter((cell) => cell.textContent.trim()).length === 1);

/** Of a row, also in its other tables. */
export const textsOf = (box: Element, reading: PageReading) =>
  (box.matches(ROWS) ? partsOfRow(box, reading) : [box]).flatMap((it) => textsIn(it, reading));

/** What each of its rows says, and then its titles, but not what another such button in the row is about, as an answer's. */
export function partsAround({ element, kind, rows, row, titles }: Seen, reading: PageReading): ReadText[][] {
  const isSuch = (it: Element) => it.matches(BUTTONS) && kindOf(it) === kind;
  const beside = [element, ...ancestorsOf(element)].slice(0, row?.height ?? 0).flatMap((it) => {
    const others = partsOf(parentOf(it) ?? it).filter((other) => other !== it);
    return others.filter((other) => [...other.querySelectorAll(element.localName)].some(isSuch));
  });
  const others = new Set(beside.flatMap((it) => textsIn(it, reading)));
  const said = rows.map(({ box }) => textsOf(box, reading).filter((it) => !others.has(it)));
  return [...said, titles.flatMap((it) => textsIn(it, reading))];
}

/**
 * By which each of those is known: what no other there says, such as an order's number. Its place isn't its own, nor is its
 * age. Of those around the row with such a control, the first is enough, as their title.
 */
export function marksOf(seen: Seen, reading: PageReading): ReadText[][] {
  // What a plain box says isn't its name.
  const itself = new Set(seen.element.matches(INTERACTIVE) ? textsIn(seen.element, reading) : []);
  return partsAround(seen, reading).map((said, index) => {
    const row = seen.rows[index];
    if (!row) return said;
    const inRow = new Set(said);
    const lists = partsOfRow(row.box, reading).map((it) => listIn(reading, parentOf(it) ?? row.list));
    const isSaidBeside = (it: ReadText) =>
      lists.some((list) => list.said.get(withoutCount(it))?.some((other) => !inRow.has(other)));
    const isOwn = (it: ReadText) =>
      !itself.has(it) && Number(it.text.replace(/\D/g, "")) !== row.place && !isSaidBeside(it);
    const own = said.filter(isOwn);
    if (row !== seen.row) return own.filter((it) => it.text === withoutCount(it)).slice(0, 1);
    return own.length > 0 ? own : said;
  });
}

export function textsAround(seen: Seen, reading: PageReading): Set<ReadText> {
  const own = seen.row ? seen.rows.indexOf(seen.row) : 0;
  return new Set([...(partsAround(seen, reading)[own] ?? []), ...marksOf(seen, reading).flat()]);
}

/** For the user and the model: what is said about a control, apart from itself. */
export function wordsBeside(itself: Element[], about: Iterable<ReadText>, reading: PageReading): string {
  const own = new Set(itself.flatMap((it) => textsIn(it, reading)));
  // As many tooltips, which repeat what stands there. An empty field's hint says nothing of what it is about.
  const isSaidAgain = (it: ReadText) => {
    const inside = isElement(it.source) ? textsIn(it.source, reading) : [];
    return wordsOf(inside.slice(inside.indexOf(it) + 1)).includes(it.text);
  };
  const told = [...new Set(about)].filter((it) => !own.has(it) && it.kind !== "placeholder" && !isSaidAgain(it));
  // Over the answer to a customer may stand all the buttons of an editor.
  const isOnButton = ({ source }: ReadText) =>
    closestShown(isElement(source) ? source : parentOf(source), BUTTONS) !== null;
  return wordsOf([...told.filter((it) => !isOnButton(it)), ...told.filter(isOnButton)]);
}

/** By which it may be named: its row or, without one, also all that stands under the same heading or in the same dialog. */
export function wordsAbout(seen: Seen, reading: PageReading): string {
  const around = textsAround(seen, reading);
  if (seen.rows.length > 0) return wordsOf([...around]);
  const { from, to } = reading.spans.get(seen.element) ?? { from: 0, to: 0 };
  const starts = [...reading.spans].flatMap(([it, span]) => (it.matches(`${HEADINGS}, ${OVERLAY}`) ? span.from : []));
  const above = starts.findLast((start) => start <= from);
  // A button may stand above all that it saves.
  const below = above === undefined ? undefined : starts.find((start) => start >= to);
  return wordsOf([...new Set([...around, ...reading.texts.slice(above, below)])]);
}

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
