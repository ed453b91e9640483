/*
 * Feeds Markdown samples to plainStartOf and expects one plain line: marks of emphasis, headings,
 * links and tables go, while day numbers, multiplication signs and underscores inside a word stay.
 */
import { expect, test } from "vitest";
import { plainStartOf } from "./messageText.ts";

test.each([
  ["I published **Sales overview**. _Sample figures._", "I published Sales overview. Sample figures."],
  ["## Result\n\n- [x] See [the board](/bi/1)\n> `ok`", "Result See the board ok"],
  ["| SKU | Sold |\n|---|---:|\n| a_b_c | 2 * 3 |", "SKU Sold a_b_c 2 * 3"],
  ["31. Mai: **30*20*10 cm**, 2*3=6\n1. `a*b`<br>c", "31. Mai: 30*20*10 cm, 2*3=6 1. a*b c"],
  ["Costs \\$5, **重要：**请看", "Costs $5, 重要：请看"],
])("%j is summed up without its marks", (markdown, plain) => {
  expect(plainStartOf(markdown, 120)).toBe(plain);
});
