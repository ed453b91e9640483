/*
 * Turns Markdown into a title, an introduction and modules of blocks. The functions share one
 * array of lines and remove from its front what they have read, so the main loop ends because each
 * pass takes at least one line. List numbers are settled only once a list is complete, as they
 * depend on its other items.
 */
import { listNumbers } from "@korvane/protocol";

export type Block =
  | { type: "text"; text: string }
  | { type: "code"; text: string }
  | { type: "list"; items: ListItem[] }
  | { type: "table"; head: string[]; alignsRight: boolean[]; rows: string[][] };

interface ListItem {
  text: string;
  /**
   * First the digits as written, then the number that numberItems settles on; undefined for a
   * bullet.
   */
  number: string | undefined;
}

export interface BoardModule {
  title: string;
  blocks: Block[];
}

export interface Board {
  /** From a "#" heading that opens the text. */
  title: string | undefined;
  /** What stands before the first module. */
  introduction: Block[];
  modules: BoardModule[];
}

const HEADING = /^(#{1,6})\s+(\S.*)/;
const FENCE = /^\s*```/;
const LIST_MARK = /^(\s*)(?:[-*+]|(\d+)[.)])\s+/;
const TABLE_ROW = /^\s*\|/;

/** The part of Markdown that boards use, with one module for each heading. Everything else stays text. */
export function parseBoard(markdown: string): Board {
  const board: Board = { title: undefined, introduction: [], modules: [] };
  const lines = markdown.trim().split(/\r?\n/);
  for (let isFirst = true; lines.length > 0; isFirst = false) {
    const [, level, title] = HEADING.exec(lines[0] ?? "") ?? [];
    if (title || !lines[0]?.trim()) lines.shift();
    else (board.modules.at(-1)?.blocks ?? board.introduction).push(takeBlock(lines));

    // Only a single "#" on the very first line names the board. A later "#", or a "##" at the
    // start, opens a module.
    if (isFirst && level === "#") board.title = title?.trim();
    else if (title) board.modules.push({ title: title.trim(), blocks: [] });
  }
  return board;
}

function takeBlock(lines: string[]): Block {
  const first = lines.shift() ?? "";
  if (FENCE.test(first)) {
    // A fence that is never closed takes the rest of the text.
    const code = takeWhile(lines, (line) => !FENCE.test(line));
    lines.shift();
    return { type: "code", text: code.join("\n") };
  }
  if (LIST_MARK.test(first)) {
    return { type: "list", items: itemsOf([first, ...takeWhile(lines, (line) => LIST_MARK.test(line))]) };
  }
  // Without a rule line below it, a row with pipes falls through to plain text.
  if (TABLE_ROW.test(first) && /^\s*\|[\s|:-]+$/.test(lines[0] ?? "")) {
    const [rule = [], ...rows] = takeWhile(lines, (line) => TABLE_ROW.test(line)).map(cellsOf);
    // Only "---:" aligns right; ":---:" counts as left.
    return { type: "table", head: cellsOf(first), alignsRight: rule.map((cell) => /^-+:$/.test(cell)), rows };
  }
  const goesOn = (line: string) =>
    line.trim() !== "" && ![HEADING, FENCE, LIST_MARK, TABLE_ROW].some((start) => start.test(line));
  return { type: "text", text: [first, ...takeWhile(lines, goesOn)].join(" ") };
}

function itemsOf(lines: string[]): ListItem[] {
  /** By indentation: the numbered items of the list that is open there. */
  const open: ListItem[][] = [];
  const items = lines.map((line) => {
    // The depth is the number of whitespace characters before the mark, so a tab counts as one.
    const [mark = "", { length: depth } = "", number] = LIST_MARK.exec(line) ?? [];
    // An inner list ends with the next item around it.
    open.splice(depth + 1).forEach(numberItems);
    const item: ListItem = { text: line.slice(mark.length), number };
    // Depths 0 and 3 leave holes at 1 and 2, which forEach skips. A bullet adds no number but
    // doesn't end the list at its depth either.
    open[depth] ??= [];
    if (number) open[depth].push(item);
    return item;
  });
  open.forEach(numberItems);
  return items;
}

function numberItems(items: ListItem[]): void {
  const numbers = listNumbers(items.map(({ number }) => Number(number)));
  // These are the same objects that itemsOf returns, so the numbers appear there.
  for (const [index, item] of items.entries()) item.number = String(numbers[index]);
}

function takeWhile(lines: string[], belongs: (line: string) => boolean): string[] {
  // No line that fails the test means that all belong, hence the whole length instead of -1.
  const end = lines.findIndex((line) => !belongs(line));
  return lines.splice(0, end < 0 ? lines.length : end);
}

function cellsOf(row: string): string[] {
  // A pipe behind a backslash doesn't split: "| a \| b | 2 |" gives "a | b" and "2".
  const cells = row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, "")
    .split(/(?<!\\)\|/);
  return cells.map((cell) => cell.trim().replaceAll("\\|", "|"));
}
