import { CELLS } from "#shared/cellsByRow.page.ts";
import { closestShown, parentOf, type Shown } from "#shared/shownTree.page.ts";
import { ROWS } from "./tableRows.page.ts";

interface Box {
  cell: Element;
  rect: DOMRect;
}

/** What stands in a box without being text. */
export const THINGS = "img, svg, canvas, video, iframe, input, select, textarea, button";

/**
 * The cells of tables that a page makes of plain boxes, row by row. Those are told by an empty box, where another row has
 * one text in the very same place, such as the heading: without a cell for it, a refund would move under the price.
 */
export function rowsOfBoxes(tree: Map<Element, Shown>): Element[][] {
  const isEmpty = (box: Element): boolean => {
    const shown = tree.get(box);
    if (!shown) return true;
    const isFilled = shown.texts > 0 || box.matches(THINGS);
    return !isFilled && shown.nodes.every((node) => !(node instanceof Element) || isEmpty(node));
  };
  const isEmptyInLine = (box: Element, index: number, boxes: Element[]) =>
    isEmpty(box) &&
    [boxes[index - 1], boxes[index + 1]].some(
      (other) => other && isBeside(other.getBoundingClientRect(), box.getBoundingClientRect()),
    );
  const parts = [...new Set(Array.from(tree.values(), ({ boxes }) => boxes))].filter(({ length }) => length > 1);
  // Measuring takes time, and most pages have none.
  if (!parts.some((boxes) => boxes.some(isEmptyInLine))) return [];
  const rows = parts.flatMap(linesOf);
  const texts = new Set(rows.flat().flatMap((box) => (tree.get(box.cell)?.texts === 1 ? placeOf(box) : [])));
  const isGap = (box: Box) => texts.has(placeOf(box)) && isEmpty(box.cell);
  const tables = new Set(rows.flatMap((row) => (row.some(isGap) ? edgesOf(row) : [])));
  const found = rows.flatMap((row) => (tables.has(edgesOf(row)) ? [row.map(({ cell }) => cell)] : []));
  // What has a table in it only lays out the page.
  const around = new Set<Element>();
  for (const part of [...[...tree.keys()].filter((it) => it.matches(ROWS)), ...found.flatMap(([cell]) => cell ?? [])])
    for (let it = parentOf(part); it && !around.has(it); it = parentOf(it)) around.add(it);
  const isInTable = (cells: Element[]) => closestShown(cells[0] ?? null, `${ROWS}, ${CELLS}`) !== null;
  return found.filter((cells) => !isInTable(cells) && !cells.some((cell) => around.has(cell)));
}

/** Those that stand beside each other. */
function linesOf(boxes: Element[]): Box[][] {
  const lines: Box[][] = [];
  for (const cell of boxes) {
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
