/*
 * Checks the way from Markdown source to blocks, and what is worked out from them: ids, plain
 * text, list numbers and table layout, besides how relative addresses resolve. The blocks come
 * from the parser itself, called directly without a worker. Trees and layouts are compared as
 * data, so nothing is drawn.
 */
import { expect, test } from "vitest";
import { listNumbersOf } from "./listNumbersOf.ts";
import { type MarkdownElement, type MarkdownNode, plainTextOf } from "./markdownTree.ts";
import { parseMarkdownBlocks } from "./parsing/parseMarkdownBlocks.ts";
import { resolveBeside } from "./resolveBeside.ts";
import { layoutTable, visibleTableCells } from "./table/tableLayout.ts";
import { tableText, textsByColumn } from "./table/tableText.ts";

/**
 * A batch replaces everything from its first block on, as in the page. The second batch of a text
 * with footnotes starts at 0 and so throws out what the first one gave.
 */
function blocksOf(source: string, pieceLength?: number): MarkdownElement[] {
  let blocks: MarkdownNode[] = [];
  for (const batch of parseMarkdownBlocks(source, pieceLength))
    blocks = [...blocks.slice(0, batch.from), ...batch.blocks];
  return blocks as MarkdownElement[];
}
const blockOf = (source: string) => blocksOf(source)[0] as MarkdownElement;

/**
 * Blank lines stand where a cut would do harm: in a list item, in a fence that holds a shorter
 * fence, in details and in a comment. The link is used at the top but defined at the end, and one
 * heading comes twice.
 */
const REPORT = [
  "# Q3: sales\n\nSee [the shop][shop].",
  "1. one\n\n2. two\n\n   more",
  "````md\n```\n\ninner\n\n```\n````",
  "<details>\n\nfolded\n\n</details>",
  "<!--\n\nhidden\n\n-->",
  "# Q3: sales\n\n## 二、**库存（周）**情况\n\n[shop]: https://shop.example",
].join("\n\n");

test.each([REPORT, `A note[^1]\n\n${REPORT}\n\n[^1]: Its text`])(
  "cut into pieces, a document reads as it does whole",
  (source) => {
    // Makes sure that there was a cut, or the next comparison would prove nothing. With the
    // footnote there are two batches: the first piece, then the whole text.
    expect([...parseMarkdownBlocks(source, 1)].length).toBeGreaterThan(1);
    expect(blocksOf(source, 1)).toEqual(blocksOf(source));
  },
);

test("headings get the ids that contents link to, and nothing that runs gets through", () => {
  const ids = blocksOf(REPORT).flatMap(({ properties }) => properties.id ?? []);
  expect(ids).toEqual(["user-content-q3-sales", "user-content-q3-sales-1", "user-content-二库存周情况"]);
  const hostile = '<script>evil()</script>\n\n<img src="a.png" onerror="evil()"> [a](javascript:evil())';
  expect(JSON.stringify(blocksOf(hostile))).not.toContain("evil");
});

test("a range keeps its tildes, and a size its stars", () => {
  const text = "3~5 days, returns 7~10 days。运费5~10元，约2~3天, 10*20*30cm";
  expect(plainTextOf(blockOf(text))).toBe(text);
});

test("lines of a table's cell stay apart: two amounts don't become one", () =>
  expect(plainTextOf(blockOf("| in stock |\n|---|\n| 12<br>8 |"))).toContain("12\n8"));

// A value sets the count for the items after it: 10 is followed by 11, though the item before was
// 1.
test.each([
  ['<ol start="5" reversed><li><li><li></ol>', [5, 4, 3]],
  ['<ol><li><li value="10"><li></ol>', [1, 10, 11]],
])("%s is numbered %j", (list, numbers) => expect(listNumbersOf(blockOf(list))).toEqual(numbers));

// Here a runs down all three rows of its section, so c, d and e start from column 1, while f
// begins a new section at column 0.
test("spanning cells push others aside, end with their section, and stay while part of them is in view", () => {
  const body = '<tr><td rowspan="0">a<td colspan="2">b<tr><td>c<td>d<tr><td>e';
  const layout = layoutTable(blockOf(`<table><tbody>${body}</tbody><tbody><tr><td>f</tbody></table>`));
  // Writes each cell as its text and the column it begins in: b1 in a view of column 2 alone is
  // the cell that spans columns 1 and 2.
  const seen = (row: number, firstColumn: number) =>
    visibleTableCells(layout, { firstRow: row, lastRow: row, firstColumn, lastColumn: 2 })
      .map(({ element, column }) => plainTextOf(element) + column)
      .join(" ");
  expect([seen(0, 2), seen(1, 0), seen(2, 0), seen(2, 1), seen(3, 0)]).toEqual(["b1", "a0 c1 d2", "a0 e1", "e1", "f0"]);
  // A spanning cell gives its text once, and the other places it covers stay empty.
  expect(tableText("tsv", textsByColumn(layout))).toBe("a\tb\t\n\tc\td\n\te\t\nf\t\t");
});

// Escapes are decoded and the query dropped, while a # in the document's own folder is kept.
// Backslashes become slashes, even as %5C. Another site, another share and a place in the document
// itself name no file.
test.each([
  ["/out/r #1/a.md", "%E5%9B%BE/a%20b.png?v=2", "/out/r #1/图/a b.png"],
  ["/out/r/a.md", "../b.png", "/out/b.png"],
  ["C:\\out\\a.md", "img%5Cb.png", "C:/out/img/b.png"],
  ["\\\\nas\\out\\a.md", "b.png", "//nas/out/b.png"],
  ["/out/a.md", "https://shop.example/b.png", undefined],
  ["/out/a.md", "/.//stranger/share/b.png", undefined],
  ["/out/a.md", "#top", undefined],
])("in %s, %s names %s", (path, address, named) => expect(resolveBeside(path, address)).toBe(named));
