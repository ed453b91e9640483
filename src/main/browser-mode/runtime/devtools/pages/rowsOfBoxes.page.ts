import { CELLS } from "#shared/cellsByRow.page.ts";
import { ROWS } from "./tableRows.page.ts";

interface Box {
  cell: Element;
  rect: DOMRect;
}

/** What stands in a box without being text. */
const THINGS = "img, svg, canvas, video, iframe, input, select, textarea, button";

/**
 * The cells of tables that a page makes of plain boxes, row by row. Those are told by an empty box, where another row has
 * one text in the very same place, such as the heading: without a cell for it, a refund would move under the price.
 */
export function rowsOfBoxes(root: Element): Element[][] {
  const parents = [...root.querySelectorAll("*")].filter(({ childElementCount }) => childElementCount > 1);
  // Measuring takes time, and most pages have none.
  if (!parents.some((parent) => [...parent.children].some(isEmptyInLine))) return [];
  const rows = parents.flatMap(linesOf);
  const texts = new Set(rows.flat().flatMap((box) => (textsIn(box.cell) === 1 ? placeOf(box) : [])));
  const isGap = (box: Box) => texts.has(placeOf(box)) && isEmpty(box.cell);
  const tables = new Set(rows.flatMap((row) => (row.some(isGap) ? edgesOf(row) : [])));
  const found = rows.flatMap((row) => (tables.has(edgesOf(row)) ? [row.map(({ cell }) => cell)] : []));
  // What has a table in it only lays out the page.
  const around = new Set<Element>();
  for (const part of [...root.querySelectorAll(ROWS), ...found.flatMap(([cell]) => cell ?? [])])
    for (let it = part.parentElement; it && !around.has(it); it = it.parentElement) around.add(it);
  return found.filter((cells) => !cells[0]?.closest(`${ROWS}, ${CELLS}`) && !cells.some((cell) => around.has(cell)));
}

const isEmpty = (box: Element) => !/\S/.test(box.textContent) && !box.matches(THINGS) && !box.querySelector(THINGS);

function isEmptyInLine(box: Element): boolean {
  const other = box.previousElementSibling ?? box.nextElementSibling;
  return isEmpty(box) && other !== null && isBeside(other.getBoundingClientRect(), box.getBoundingClientRect());
}

/** Two stand for all that are more. */
function textsIn(box: Element): number {
  let count = 0;
  for (let node = box.firstChild; node && count < 2; node = node.nextSibling) {
    if (node instanceof Element) count += textsIn(node);
    else if (node instanceof Text && node.data.trim()) count++;
  }
  return Math.min(count, 2);
}

/** The children that stand beside each other. */
function linesOf(parent: Element): Box[][] {
  const lines: Box[][] = [];
  for (const cell of parent.children) {
    const rect = cell.getBoundingClientRect();
    if (rect.width === 0) continue;
    const line = lines.at(-1);
    const last = line?.at(-1);
    if (last && (isBeside(last.rect, rect) || isBeside(rect, last.rect))) line?.push({ cell, rect });
    else lines.push([{ cell, rect }]);
  }
  return lines.filter((line) => line.length > 1 && (isRow(line) || isRow(line.filter(({ cell }) => !isSticky(cell)))));
}

/** Also an empty box without a height. */
function isBeside({ top, bottom }: DOMRect, other: DOMRect): boolean {
  const middle = (other.top + other.bottom) / 2;
  return middle >= top && middle <= bottom;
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
