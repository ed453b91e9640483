/*
 * Turns the tables of an HTML page into one list of placed text cells. The reader's events work on
 * a stack of open tables: tags begin and end tables, rows and cells, and text goes to the open
 * cell of the innermost table. A table that ends is laid out on a grid of its own, then handed to
 * the cell around it or, without one, to the page's list. So an inner table has its size before
 * the outer one is laid out.
 */
import { TableColumns } from "@korvane/protocol";
import { sum } from "es-toolkit";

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
  /**
   * In rows of the sheet. The cells count from this block's own top left corner until they are
   * moved.
   */
  height: number;
  width: number;
  cells: TableCell[];
}

interface OpenTable {
  /**
   * Those started so far, so the current one is `rows - 1`.
   */
  rows: number;
  columns: TableColumns;
  cells: (Omit<TableCell, "text"> & { content: Content })[];
  /**
   * Missing between cells, where text is dropped.
   */
  open?: Omit<TableCell, "text" | "row"> & { contents: Content[]; text: string };
}

const BLOCK = /^(?:p|div|li|d[dt]|h[1-6]|option)$/;
/** As in browsers. */
const MOST_COLUMNS_SPANNED = 1000;

/**
 * The filled cells of a web page's tables, one below the other. A table within a cell takes rows and columns of its own,
 * and the cells beside it span them: so each figure stays under its heading.
 */
export async function readWebTables(page: string): Promise<TableCell[]> {
  const { readHtml } = await import("@korvane/protocol/html");
  const found: Content[] = [];
  const tables: OpenTable[] = [];

  function startTable(): OpenTable {
    const table: OpenTable = { rows: 0, columns: new TableColumns(), cells: [] };
    tables.push(table);
    return table;
  }

  function endTable(): void {
    const table = tables.pop();
    if (!table) return;
    endCell(table);
    const content = layOut(table);
    // The table is off the stack by now, so the last one is the table around it. One without a
    // filled cell leaves no empty row behind.
    if (content.cells.length > 0) (tables.at(-1)?.open?.contents ?? found).push(content);
  }

  function add(text: string): void {
    const cell = tables.at(-1)?.open;
    if (cell) cell.text += text;
  }

  readHtml(page, {
    startElement(name, attributes) {
      if (name === "table") {
        const cell = tables.at(-1)?.open;
        // As in browsers: outside a cell, the table before ends here, whether it says so or not.
        if (cell) endText(cell);
        else endTable();
        startTable();
      } else if (/^t[rdh]$/.test(name)) {
        const table = tables.at(-1) ?? startTable();
        // Closes a cell that has no end tag. It must come before `startRow`, as `endCell` takes
        // the row from the count.
        endCell(table);
        if (name === "tr") startRow(table);
        else startCell(table, attributes);
      } else if (name === "br") add("\n");
      else if (BLOCK.test(name)) add(" ");
    },
    endElement(name) {
      const table = tables.at(-1);
      if (name === "table") endTable();
      else if (table && /^t[rdh]$/.test(name)) endCell(table);
      else if (BLOCK.test(name)) add(" ");
    },
    // Line ends of the source become spaces, so only a `br` breaks a line.
    addText: (text) => add(text.replace(/[\t\n\f\r ]+/g, " ")),
  });
  while (tables.length > 0) endTable();
  return stacked(found).cells;
}

function startRow(table: OpenTable): void {
  table.rows++;
  table.columns.startRow();
}

function startCell(table: OpenTable, attributes: ReadonlyMap<string, string>): void {
  if (table.rows === 0) startRow(table);
  // A span that is missing, 0, negative or no number counts as 1.
  const spanOf = (name: string) => Math.max(Number.parseInt(attributes.get(name) ?? "", 10) || 1, 1);
  const rowSpan = spanOf("rowspan");
  const colSpan = Math.min(spanOf("colspan"), MOST_COLUMNS_SPANNED);
  table.open = { column: table.columns.place(colSpan, rowSpan), rowSpan, colSpan, contents: [], text: "" };
}

function endCell(table: OpenTable): void {
  const { open, rows, cells } = table;
  if (!open) return;
  endText(open);
  const { column, rowSpan, colSpan, contents } = open;
  cells.push({ row: rows - 1, column, rowSpan, colSpan, content: stacked(contents) });
  table.open = undefined;
}

function endText(cell: { contents: Content[]; text: string }): void {
  const text = cell.text
    .replace(/ +/g, " ")
    .replace(/ ?\n ?/g, "\n")
    .trim();
  if (text) cell.contents.push({ height: 1, width: 1, cells: [{ row: 0, column: 0, rowSpan: 1, colSpan: 1, text }] });
  // What follows an inner table then becomes a block of its own below it.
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

/**
 * Widens rows and columns until the inner tables fit. A text beside a table of 2 by 2 gives tops
 * 0, 2 and lefts 0, 1, 3: the text spans 2 rows, and the inner cells begin at column 1.
 */
function layOut({ rows, columns, cells }: OpenTable): Content {
  const tops = startsOf(
    rows,
    cells.map(({ row, rowSpan, content }) => ({ first: row, span: rowSpan, size: content.height })),
  );
  const lefts = startsOf(
    columns.width,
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
    // The last row or column of the span takes all that is missing: size 3 over two of size 1
    // makes them 1 and 2, with starts 0, 1, 3.
    if (missing > 0) sizes[end - 1] = (sizes[end - 1] ?? 0) + missing;
  }
  const starts = [0];
  for (const [index, size] of sizes.entries()) starts.push((starts[index] ?? 0) + size);
  return starts;
}
