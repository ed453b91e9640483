export type Block =
  | { type: "text"; text: string }
  | { type: "code"; text: string }
  | { type: "list"; items: { text: string; number?: string }[] }
  | { type: "table"; head: string[]; alignsRight: boolean[]; rows: string[][] };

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

    if (isFirst && level === "#") board.title = title?.trim();
    else if (title) board.modules.push({ title: title.trim(), blocks: [] });
  }
  return board;
}

function takeBlock(lines: string[]): Block {
  const first = lines.shift() ?? "";
  if (FENCE.test(first)) {
    const code = takeWhile(lines, (line) => !FENCE.test(line));
    lines.shift();
    return { type: "code", text: code.join("\n") };
  }
  if (LIST_MARK.test(first)) {
    return { type: "list", items: itemsOf([first, ...takeWhile(lines, (line) => LIST_MARK.test(line))]) };
  }
  if (TABLE_ROW.test(first) && /^\s*\|[\s|:-]+$/.test(lines[0] ?? "")) {
    const [rule = [], ...rows] = takeWhile(lines, (line) => TABLE_ROW.test(line)).map(cellsOf);
    return { type: "table", head: cellsOf(first), alignsRight: rule.map((cell) => /^-+:$/.test(cell)), rows };
  }
  const goesOn = (line: string) =>
    line.trim() !== "" && ![HEADING, FENCE, LIST_MARK, TABLE_ROW].some((start) => start.test(line));
  return { type: "text", text: [first, ...takeWhile(lines, goesOn)].join(" ") };
}

/** As Markdown has it, a list counts on from its first number, whatever the others say. */
function itemsOf(lines: string[]) {
  /** By indentation: the last number there. */
  const counts: number[] = [];
  return lines.map((line) => {
    const [mark = "", { length: depth } = "", written] = LIST_MARK.exec(line) ?? [];
    // An inner list ends with the next item around it.
    counts.splice(depth + 1);
    const text = line.slice(mark.length);
    if (written === undefined) return { text };
    const number = (counts[depth] ?? Number(written) - 1) + 1;
    counts[depth] = number;
    return { text, number: String(number) };
  });
}

function takeWhile(lines: string[], belongs: (line: string) => boolean): string[] {
  const end = lines.findIndex((line) => !belongs(line));
  return lines.splice(0, end < 0 ? lines.length : end);
}

function cellsOf(row: string): string[] {
  const cells = row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, "")
    .split(/(?<!\\)\|/);
  return cells.map((cell) => cell.trim().replaceAll("\\|", "|"));
}
