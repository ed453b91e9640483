import { CELLS, ROWS } from "#shared/cellsByRow.page.ts";
import { ancestorsOf, childrenOf, closestShown, isElement } from "#shared/shownTree.page.ts";
import { areApart, isBeside } from "./PageText.page.ts";
import { boxOf, isEmpty, type PageReading, textsIn } from "./readPage.page.ts";

/**
 * The cells of tables that a page makes of plain boxes, row by row. Those are told by an empty box, where another row has
 * one text in the very same place, such as the heading: without a cell for it, a refund would move under the price.
 */
export function rowsOfBoxes(reading: PageReading): Element[][] {
  const placeOf = (box: Element) => `${Math.round(boxOf(box, reading).left)} ${Math.round(boxOf(box, reading).right)}`;
  const columnsOf = (line: Element[]) => line.map(placeOf).join();
  const elements = [...reading.spans.keys()];
  const lines = elements.flatMap((it) => linesOf(boxesIn(it, reading), reading));
  const texts = new Set(lines.flat().flatMap((box) => (textsIn(box, reading).length === 1 ? placeOf(box) : [])));
  const isGap = (box: Element) => isEmpty(box, reading) && texts.has(placeOf(box));
  const tables = new Set(lines.flatMap((line) => (line.some(isGap) ? columnsOf(line) : [])));
  const rows = lines.filter((line) => tables.has(columnsOf(line)));
  // What has a table in it only lays out the page.
  const around = new Set([...elements.filter((it) => it.matches(ROWS)), ...rows.flat()].flatMap(ancestorsOf));
  const isInTable = (box: Element) => closestShown(box, `${ROWS}, ${CELLS}`) !== null;
  return rows.filter((row) => !row.some((box) => around.has(box) || isInTable(box)));
}

/** Side by side or below each other. What has no box of its own, such as a slot, shows those in it. */
function boxesIn(element: Element, reading: PageReading): Element[] {
  return childrenOf(element).flatMap((it) => {
    if (!(isElement(it) && reading.spans.has(it))) return [];
    return boxOf(it, reading).width > 0 || it.checkVisibility() ? it : boxesIn(it, reading);
  });
}

/** Those that stand beside each other. */
function linesOf(boxes: Element[], reading: PageReading): Element[][] {
  const lines: Element[][] = [];
  for (const box of boxes.filter((it) => boxOf(it, reading).width > 0)) {
    const line = lines.at(-1);
    const last = line?.at(-1);
    if (last && standsBeside(last, box, reading)) line?.push(box);
    else lines.push([box]);
  }
  return lines.filter((line) => line.length > 1);
}

function standsBeside(one: Element, other: Element, reading: PageReading): boolean {
  const [a, b] = [boxOf(one, reading), boxOf(other, reading)];
  if (!isBeside(a, b) && !isBeside(b, a)) return false;
  // A column that stays in place lies over others once the table is scrolled.
  return areApart(a, b) || [one, other].some((it) => getComputedStyle(it).position === "sticky");
}
