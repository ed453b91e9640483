import { keepingRecord, nonEmptyText, z } from "@korvane/protocol";

/** Of a line, before and behind what an edit replaces there. Some files are a single line. */
const MOST_BESIDE = 500;

// Whatever else a call says, such as to replace all: there is only one.
export const Replacement = keepingRecord({ path: nonEmptyText, oldText: nonEmptyText, newText: z.string() });

/** `lines` are the whole ones that it changes, before and after: "25.00" alone doesn't tell which price that is. */
export function replaced(text: string, oldText: string, newText: string) {
  const like = (it: string) => withLineEndsOf(text, it);
  // The lines within a table's cell may end in another way than its rows.
  const [old, replacement] = text.includes(like(oldText)) ? [like(oldText), like(newText)] : [oldText, newText];
  const pieces = text.split(old);
  const [start = "", end = ""] = pieces;
  const head = start.slice(-MOST_BESIDE).split("\n").at(-1);
  const tail = end.slice(0, MOST_BESIDE).split(/\r?\n/, 1)[0];
  return {
    times: pieces.length - 1,
    after: pieces.join(replacement),
    lines: { before: `${head}${oldText}${tail}`, after: `${head}${newText}${tail}` },
  };
}

/** Models write "\n" for what a spreadsheet program or Windows ends with "\r\n". */
export const withLineEndsOf = (before: string, text: string) =>
  /\r?\n/.exec(before)?.[0] === "\r\n" && !text.includes("\r\n") ? text.replaceAll("\n", "\r\n") : text;
