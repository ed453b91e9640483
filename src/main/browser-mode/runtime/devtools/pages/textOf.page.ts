import { cellsByRow } from "#shared/cellsByRow.page.ts";
import { closestShown, parentOf, type Shown, shownTree } from "#shared/shownTree.page.ts";
import { shownTextOf, VALUE_FIELD } from "./fieldValues.page.ts";
import { isStruckIn, PageText } from "./PageText.page.ts";
import { TICK } from "./readPage.page.ts";
import { rowsOfBoxes } from "./rowsOfBoxes.page.ts";
import { ROWS } from "./tableRows.page.ts";

interface Cell {
  row: unknown;
  column: number;
  /** It may only lay out the page, and keeps its lines: there is a table in the row, or it is none by its own tags. */
  isLayout: boolean;
}

/**
 * What a reader sees. The browser's own `innerText` makes 1349 of $13 and raised cents, tells an old price like the new
 * one, writes a cell that holds a block on a line of its own, and leaves out what fields hold. A name has none of that
 * either, but what is only for screen readers: that tells what a picture on a button doesn't.
 */
export function textOf(root: Element, isName = false): string {
  const page = new PageText();
  const tree = shownTree(root);
  const cells = cellsOfTables(tree);
  /** With how many cells of each have come. */
  const styledRows = new Map<Element[], number>();
  let last: { cell?: Cell; text?: Text } | undefined;
  /** Since the last text. */
  let gap = "";

  function write(words: string, cell: Cell | undefined, isStruck: boolean, text?: Text) {
    page.add(gapBefore(cell, text), words, isStruck);
    last = { cell, text };
    gap = "";
  }

  function gapBefore(cell: Cell | undefined, text?: Text): string {
    const before = last?.cell;
    const column = cell?.column ?? 0;
    const newLine = `\n${"\t".repeat(column)}`;
    if (cell?.row !== before?.row || (before && column < before.column)) return newLine;
    if (before && column > before.column) {
      const isBelow = cell?.isLayout && last?.text && text && !page.goesOn(last.text, text);
      return isBelow ? newLine : "\t".repeat(column - before.column);
    }
    if (cell && gap.includes("\n")) return cell.isLayout ? newLine : " / ";
    return gap || (last?.text && text ? page.gapOnLine(last.text, text) : "");
  }

  function readText(text: Text, isKept: boolean, cell: Cell | undefined, isStruck: boolean) {
    const words = text.data.trim();
    const start = words ? text.data.indexOf(words) : text.data.length;
    const addBlank = (blank: string) => {
      if (isKept) gap += blank;
      else if (blank) gap ||= " ";
    };
    addBlank(text.data.slice(0, start));
    if (!words || page.boxesOf(text).length === 0) return;
    const lines = isKept && !cell ? words : words.replace(isKept ? /\s*\n\s*/g : /\s+/g, isKept ? " / " : " ");
    write(lines, cell, isStruck, text);
    addBlank(text.data.slice(start + words.length));
  }

  function readField(field: Element, cell: Cell | undefined, isStruck: boolean) {
    // Among plain boxes, the next figure would take the place of an empty one that is left out. One for searching a list
    // is empty beside what has been chosen there.
    const content = shownTextOf(field).trim() || (field.matches("[role=combobox]") ? "" : "___");
    // Component libraries keep a choice's code in an unseen field beside its name.
    if (!content || !field.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return;
    gap ||= " ";
    write(cell ? content.replace(/\s*\n\s*/g, " / ") : content, cell, isStruck);
    gap = " ";
  }

  function styledCell(element: Element): Cell | undefined {
    const parent = parentOf(element);
    const row = (parent && tree.get(parent)?.boxes) ?? [];
    if (row.length === 1) return undefined;
    const column = styledRows.get(row) ?? 0;
    styledRows.set(row, column + 1);
    return { row, column, isLayout: true };
  }

  function read(element: Element, cellAround: Cell | undefined, isStruckAround: boolean) {
    const shown = tree.get(element);
    if (!shown) return;
    const style = getComputedStyle(element);
    const { display } = style;
    if (!isName && isOnlySpoken(element, style)) return;
    const cell = cells.get(element) ?? (display === "table-cell" ? styledCell(element) : undefined) ?? cellAround;
    const isStruck = isStruckIn(style, isStruckAround);
    const isBlock = !/^(inline|contents|ruby|table-cell)/.test(display) || element.localName === "br";
    if (isBlock) gap = "\n";
    if (element instanceof HTMLSelectElement) {
      for (const { label, selected } of element.options) {
        gap = "\n";
        write(selected && !isName ? `${TICK} ${label}` : label, cell, isStruck);
      }
      gap = "\n";
    } else {
      if (!isName && element.matches(VALUE_FIELD)) readField(element, cell, isStruck);
      for (const node of shown.nodes) {
        if (node instanceof Element) read(node, cell, isStruck);
        else if (node instanceof Text && style.visibility === "visible")
          readText(node, style.whiteSpaceCollapse !== "collapse", cell, isStruck);
      }
    }
    if (isBlock) gap = "\n";
  }

  read(root, undefined, false);
  return page.end();
}

function cellsOfTables(tree: Map<Element, Shown>): Map<Element, Cell> {
  const cells = new Map<Element, Cell>();
  const tables = [...tree.keys()].filter((it) => it.matches("table"));
  const layouts = new Set(tables.map((table) => closestShown(parentOf(table), ROWS)));
  for (const [row, placed] of cellsByRow(tree.keys())) {
    // A page that is laid out by a table, or a title above its columns, keeps its lines.
    if (placed.length === 1) continue;
    const isLayout = layouts.has(row);
    for (const [column, cell] of placed.entries()) if (cell) cells.set(cell, { row, column, isLayout });
  }
  for (const row of rowsOfBoxes(tree)) {
    for (const [column, cell] of row.entries()) cells.set(cell, { row, column, isLayout: true });
  }
  return cells;
}

/** Pages hide so what is only for screen readers, such as a price that stands beside it once more. */
function isOnlySpoken(element: Element, { overflow }: CSSStyleDeclaration): boolean {
  if (!/hidden|clip/.test(overflow)) return false;
  const { width, height } = element.getBoundingClientRect();
  return width <= 1 && height <= 1;
}
