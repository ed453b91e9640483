import { sum } from "es-toolkit";
import type { Token } from "parse5";

/** Counted from 0. */
export interface TableCell {
  row: number;
  column: number;
  rowSpan: number;
  colSpan: number;
  text: string;
}

/** What a cell holds: its text, or the cells of tables within it. */
interface Content {
  height: number;
  width: number;
  cells: TableCell[];
}

interface OpenTable {
  rows: number;
  /** Of the cell that is open, or comes next. */
  column: number;
  /** Down to which row the cells above take each column. */
  takenTo: number[];
  cells: (Omit<TableCell, "text"> & { content: Content })[];
  open?: { rowSpan: number; colSpan: number; contents: Content[]; text: string };
}

const UNREAD = /^(?:script|style|xmp|iframe|noembed|noframes)$/;
const BLOCK = /^(?:p|div|li|d[dt]|h[1-6]|option)$/;
/** As in browsers. */
const MOST_COLUMNS_SPANNED = 1000;

/**
 * The filled cells of a web page's tables, one below the other. A table within a cell takes rows and columns of its own,
 * and the cells beside it span them: so each figure stays under its heading. Goes by the tags, as building a page's tree
 * can take minutes.
 */
export async function readWebTables(page: string): Promise<TableCell[]> {
  const { Tokenizer, TokenizerMode } = await import("parse5");
  const found: Content[] = [];
  const tables: OpenTable[] = [];

  function startTable(): OpenTable {
    const table: OpenTable = { rows: 0, column: 0, takenTo: [], cells: [] };
    tables.push(table);
    return table;
  }

  function endTable(): void {
    const table = tables.pop();
    if (!table) return;
    endCell(table);
    const content = layOut(table);
    if (content.cells.length > 0) (tables.at(-1)?.open?.contents ?? found).push(content);
  }

  function add(text: string): void {
    const cell = tables.at(-1)?.open;
    if (cell) cell.text += text;
  }

  const tokenizer = new Tokenizer(
    {},
    {
      onStartTag({ tagName, attrs }) {
        if (tagName === "table") {
          const cell = tables.at(-1)?.open;
          // As in browsers: outside a cell, the table before ends here, whether it says so or not.
          if (cell) endText(cell);
          else endTable();
          startTable();
        } else if (/^t[rdh]$/.test(tagName)) {
          const table = tables.at(-1) ?? startTable();
          endCell(table);
          if (tagName === "tr") startRow(table);
          else startCell(table, attrs);
        } else if (tagName === "br") add("\n");
        else if (BLOCK.test(tagName)) add(" ");
        else if (UNREAD.test(tagName)) tokenizer.state = TokenizerMode.RAWTEXT;
      },
      onEndTag({ tagName }) {
        const table = tables.at(-1);
        if (tagName === "table") endTable();
        else if (table && /^t[rdh]$/.test(tagName)) endCell(table);
        else if (BLOCK.test(tagName)) add(" ");
      },
      onCharacter: ({ chars }) => add(chars.replace(/[\t\n\f\r ]+/g, " ")),
      onWhitespaceCharacter: () => add(" "),
      onNullCharacter() {},
      onComment() {},
      onDoctype() {},
      onEof() {},
    },
  );
  // Of a comment without an end, the text is shown: all that follows would belong to it.
  const lastEnd = page.lastIndexOf("-->") + 1;
  tokenizer.write(page.slice(0, lastEnd) + page.slice(lastEnd).replaceAll("<!--", ""), true);
  while (tables.length > 0) endTable();
  return stacked(found).cells;
}

function startRow(table: OpenTable): void {
  table.rows++;
  table.column = 0;
}

function startCell(table: OpenTable, attributes: Token.Attribute[]): void {
  if (table.rows === 0) startRow(table);
  while ((table.takenTo[table.column] ?? 0) >= table.rows) table.column++;
  const spanOf = (name: string) => {
    const given = Number.parseInt(attributes.find((it) => it.name === name)?.value ?? "", 10);
    return Math.max(given || 1, 1);
  };
  const colSpan = Math.min(spanOf("colspan"), MOST_COLUMNS_SPANNED);
  table.open = { rowSpan: spanOf("rowspan"), colSpan, contents: [], text: "" };
}

function endCell(table: OpenTable): void {
  const { open, rows, column, cells, takenTo } = table;
  if (!open) return;
  endText(open);
  const { rowSpan, colSpan, contents } = open;
  cells.push({ row: rows - 1, column, rowSpan, colSpan, content: stacked(contents) });
  for (let at = column; at < column + colSpan; at++) takenTo[at] = rows - 1 + rowSpan;
  table.column += colSpan;
  table.open = undefined;
}

function endText(cell: { contents: Content[]; text: string }): void {
  const text = cell.text
    .replace(/ +/g, " ")
    .replace(/ ?\n ?/g, "\n")
    .trim();
  if (text) cell.contents.push({ height: 1, width: 1, cells: [{ row: 0, column: 0, rowSpan: 1, colSpan: 1, text }] });
  cell.text = "";
}

function stacked(contents: Content[]): Content {
  let height = 0;
  const cells = contents.flatMap((content) => {
    const moved = height > 0 ? content.cells.map((cell) => ({ ...cell, row: cell.row + height })) : content.cells;
    height += content.height;
    return moved;
  });
  return { height, width: Math.max(0, ...contents.map(({ width }) => width)), cells };
}

function layOut({ rows, takenTo, cells }: OpenTable): Content {
  const tops = startsOf(
    rows,
    cells.map(({ row, rowSpan, content }) => ({ first: row, span: rowSpan, size: content.height })),
  );
  const lefts = startsOf(
    takenTo.length,
    cells.map(({ column, colSpan, content }) => ({ first: column, span: colSpan, size: content.width })),
  );
  const placed = cells.flatMap(({ row, column, rowSpan, colSpan, content }) => {
    const [top = 0, left = 0] = [tops[row], lefts[column]];
    const isText = content.height === 1 && content.width === 1;
    const spans = isText && {
      rowSpan: (tops[Math.min(row + rowSpan, rows)] ?? 0) - top,
      colSpan: (lefts[column + colSpan] ?? 0) - left,
    };
    return content.cells.map((cell) => ({ ...cell, row: top + cell.row, column: left + cell.column, ...spans }));
  });
  return { height: tops.at(-1) ?? 0, width: lefts.at(-1) ?? 0, cells: placed };
}

/** In which row or column of the sheet each one of the table begins, and where the last ends. */
function startsOf(count: number, parts: { first: number; span: number; size: number }[]): number[] {
  const sizes = Array.from({ length: count }, () => 1);
  for (const { first, span, size } of parts.filter((it) => it.size > it.span)) {
    const end = Math.min(first + span, count);
    const missing = size - sum(sizes.slice(first, end));
    if (missing > 0) sizes[end - 1] = (sizes[end - 1] ?? 0) + missing;
  }
  const starts = [0];
  for (const [index, size] of sizes.entries()) starts.push((starts[index] ?? 0) + size);
  return starts;
}
