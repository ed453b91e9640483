/*
 * Wraps sample texts at a row length of four and compares the rows, rebuilt from their offsets,
 * with the expected ones.
 */
import { expect, test } from "vitest";
import { wrapText } from "./wrapText.ts";

test.each([
  ["", []],
  ["abcdefghij\n\nk", ["1 abcd", "efgh", "ij\n", "2 \n", "3 k"]],
  ["abc😀d", ["1 abc😀", "d"]],
  ["a 10.7 王芳您好吗", ["1 a ", "10.7", " 王芳您", "好吗"]],
  ["abc\r\nabcd\r\na\rb", ["1 abc\r\n", "2 abcd\r\n", "3 a\rb"]],
])("%j in rows of four", (content, expected) => {
  const { sourceOffsets, lineNumbers } = wrapText(content, 4);
  // The last row has no next offset, and `slice` then runs to the end.
  const rows = sourceOffsets.map((start, row) => content.slice(start, sourceOffsets[row + 1]));
  expect(rows.map((text, row) => (lineNumbers[row] ? `${lineNumbers[row]} ${text}` : text))).toEqual(expected);
});
