import { maxBy, sumBy, uniq } from "es-toolkit";
import { CELLS, cellsByRow } from "#shared/cellsByRow.page.ts";

/** Stands for the line of a field's text: what was typed or filled in by a script isn't in the HTML. */
const LINE = "\0";

/** Within a cell: what stands below it is still at the cell's column. */
const BREAK = "\r";

/**
 * What was copied, with a tab between the cells of a row. Browsers write a cell that holds a block, as those of most shops
 * do, on a line of its own, and leave out an empty one: nobody could tell a price from a refund any more. The HTML only
 * tells where the cells are. If it says anything else, the text stays as it is.
 */
export function textWithCells(copied: string, html: string): string {
  // Word's line break within a paragraph.
  const text = copied.replaceAll("\v", "\n");
  const { body } = new DOMParser().parseFromString(html, "text/html");
  const bareCells = Array.from(body.children).filter((child) => child.matches(CELLS));
  if (bareCells[0]) {
    // Of the first row, or the only one, the browser may have copied no more than its cells.
    const row = document.createElement("div");
    row.role = "row";
    bareCells[0].before(row);
    row.append(...bareCells);
  }
  fillFirstRow(body, text);
  const rows = cellsByRow(body.querySelectorAll("*"));
  const tabs = sumBy([...rows.values()], ({ length }) => Math.max(length - 1, 0));
  // Where only a row's last cell holds a block, the text has each tab, but that cell on a line of its own.
  const emptyEnds = [...rows.values()].filter((cells) => !lettersOf(cells.at(-1), () => LINE).trim());
  const isTorn = text.split("\t\n").length - 1 > emptyEnds.length;
  if (text.split("\t").length - Number(isTorn) > tabs) return text;

  function lettersOf(node: Node | undefined, fieldText: (field: Element) => string): string {
    const toLetters = (inner?: Node) => lettersOf(inner, fieldText);
    if (node instanceof Text) return node.data.replace(/\s+/g, "");
    if (!(node instanceof Element) || node.matches("script, style, template, title, [type=checkbox], [type=radio]"))
      return "";
    if (node instanceof HTMLImageElement) return node.alt.replace(/\s+/g, "");
    if (node instanceof HTMLSelectElement) return LINE;
    if (node.matches("input, textarea")) return fieldText(node).replace(/\s+/g, "");
    const cells = rows.get(node);
    if (!cells) return Array.from(node.childNodes, toLetters).join("");
    const texts = cells.map((cell) => {
      const inner = toLetters(cell).replace(/^\n+|\n+$/g, "");
      return hasColumns(inner) ? inner : inner.replaceAll("\t", "").replace(/\n+/g, BREAK);
    });
    if (!texts.some(hasColumns)) return `\n${texts.join("\t")}\n`;
    // A table in a cell gets lines of its own, since its columns aren't those around it. What stands beside it keeps its own.
    return `\n${texts.map((it, column) => (hasColumns(it) || !it ? it : "\t".repeat(column) + it)).join("\n")}\n`;
  }
  const readWith = (fieldText: (field: Element) => string) => fill(lettersOf(body, fieldText), `${text}\n`);
  const known = readWith(
    (field) => field.getAttribute("value") || field.getAttribute("placeholder") || field.textContent,
  );
  return known ?? readWith(() => LINE) ?? text;
}

/**
 * Browsers copy a row from where the selection begins. Who drags from the first heading leaves out the tick or the empty
 * corner before it, and each figure would stand under its neighbour's heading. Where it began before the table, the text
 * begins with a line break, and the row is whole. So it does behind a corner that holds one, but then the row has the
 * browser's mark of where the selection began.
 */
function fillFirstRow(body: Element, text: string): void {
  const isWritten = ({ textContent }: Node) =>
    textContent?.trim() ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP;
  const start = document.createTreeWalker(body, NodeFilter.SHOW_TEXT, isWritten).nextNode();
  const rows = [...cellsByRow(body.querySelectorAll("*"))];
  const place = rows.findLastIndex(([row]) => row.contains(start));
  const [first, cells] = rows[place] ?? [];
  if (!first || !cells) return;
  const beganInRow = first.querySelector(".Apple-interchange-newline");
  if (/^[\r\n]/.test(text) && !beganInRow) return;
  const { colSpan = 1 }: Partial<HTMLTableCellElement> = cells.at(-1) ?? {};
  // Headings that stay while the rows scroll are a table of their own.
  const isHead = first.matches("table:not(:has(tbody)) tr");
  const [below] = rows[isHead ? place + 1 : place] ?? [];
  const table = rows.filter(([row]) => row.closest("table") === below?.closest("table"));
  const width = maxBy(table, ([, { length }]) => length)?.[1].length ?? 0;
  const missing = width - (cells.length - 1 + colSpan);
  for (let count = 0; count < missing; count++) first.prepend(document.createElement("td"));
}

/** Of a picture and its name, or a text between margins, a table only gives the places. */
function hasColumns(letters: string): boolean {
  const filled = letters.split("\n").flatMap((line) => line.split("\t").flatMap((it, column) => (it ? column : [])));
  return uniq(filled).length > 1;
}

/** The text with the tabs and line breaks that stand between its letters. Nothing if it has other letters. */
function fill(letters: string, text: string): string | undefined {
  let end = 0;
  let isSame = true;
  const filled = letters
    .replaceAll(BREAK, "\n")
    .replace(/^\n+|\n+$/g, "")
    .replace(/\n+/g, "\n")
    .replace(/[^\t\n]+/g, (piece) => {
      const start = end;
      for (const letter of piece) {
        while (/\s/.test(text.charAt(end))) end++;
        const next = letter === LINE ? text.slice(end, text.indexOf("\n", end)) : letter;
        isSame &&= Boolean(next) && text.startsWith(next, end);
        end += next.length;
      }
      return text.slice(start, end).trimStart();
    });
  return isSame && !text.slice(end).trim() ? filled : undefined;
}
