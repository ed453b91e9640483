import { CELLS, ROWS } from "#shared/cellsByRow.page.ts";
import { childrenOf, closestShown, parentOf } from "#shared/shownTree.page.ts";
import { isBeside } from "./PageText.page.ts";
import { boxOf, isEmpty, type PageReading, textsIn } from "./readPage.page.ts";

interface Box {
  cell: Element;
  rect: DOMRect;
}

/**
 * The cells of tables that a page makes of plain boxes, row by row. Those are told by an empty box, where another row has
 * one text in the very same place, such as the heading: without a cell for it, a refund would move under the price.
 */
export function rowsOfBoxes(reading: PageReading): Element[][] {
  const elements = [...reading.spans.keys()];
  const isEmptyInLine = (box: Element, index: number, boxes: Element[]) =>
    isEmpty(box, reading) &&
    [boxes[index - 1], boxes[index + 1]].some((other) => other && isBeside(boxOf(other, reading), boxOf(box, reading)));
  const parts = elements
    .filter((it) => !it.matches(ROWS))
    .map((it) => boxesIn(it, reading))
    .filter(({ length }) => length > 1);
  // Measuring takes time, and most pages have none.
  if (!parts.some((boxes) => boxes.some(isEmptyInLine))) return [];
  const rows = parts.flatMap((boxes) => linesOf(boxes, reading));
  const texts = new Set(rows.flat().flatMap((box) => (textsIn(box.cell, reading).length === 1 ? placeOf(box) : [])));
  const isGap = (box: Box) => texts.has(placeOf(box)) && isEmpty(box.cell, reading);
  const tables = new Set(rows.flatMap((row) => (row.some(isGap) ? edgesOf(row) : [])));
  const found = rows.flatMap((row) => (tables.has(edgesOf(row)) ? [row.map(({ cell }) => cell)] : []));
  // What has a table in it only lays out the page.
  const around = new Set<Element>();
  for (const part of [...elements.filter((it) => it.matches(ROWS)), ...found.flatMap(([cell]) => cell ?? [])])
    for (let it = parentOf(part); it && !around.has(it); it = parentOf(it)) around.add(it);
  const isInTable = (cells: Element[]) => closestShown(cells[0] ?? null, `${ROWS}, ${CELLS}`) !== null;
  return found.filter((cells) => !isInTable(cells) && !cells.some((cell) => around.has(cell)));
}

/** Side by side or below each other. What has no box of its own, such as a slot, shows those in it. */
function boxesIn(element: Element, reading: PageReading): Element[] {
  return childrenOf(element).flatMap((it) => {
    if (!(it instanceof Element && reading.spans.has(it))) return [];
    return it.checkVisibility() ? it : boxesIn(it, reading);
  });
}

/** Those that stand beside each other. */
function linesOf(boxes: Element[], reading: PageReading): Box[][] {
  const lines: Box[][] = [];
  for (const cell of boxes) {
    const rect = boxOf(cell, reading);
    if (rect.width === 0) continue;
    const line = lines.at(-1);
    const last = line?.at(-1);
    if (last && (isBeside(last.rect, rect) || isBeside(rect, last.rect))) line?.push({ cell, rect });
    else lines.push([{ cell, rect }]);
  }
  return lines.filter((line) => line.length > 1 && (isRow(line) || isRow(line.filter(({ cell }) => !isSticky(cell)))));
}

function isRow(line: Box[]): boolean {
  const isApart = ({ rect }: Box, index: number) => {
    const before = line[index - 1]?.rect;
    return !before || rect.left > before.right - 1 || rect.right < before.left + 1;
  };
  return line.length > 1 && line.every(isApart);
}

/** A column that stays in place lies over others once the table is scrolled. */
const isSticky = (cell: Element) => getComputedStyle(cell).position === "sticky";

const placeOf = ({ rect }: Box) => `${Math.round(rect.left)} ${Math.round(rect.right)}`;

const edgesOf = (row: Box[]) => row.map(placeOf).join();
