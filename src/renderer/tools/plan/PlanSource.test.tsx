/*
 * Checks that a plan's Markdown survives the way through the editor: read by PlanSource, edited or
 * pasted into, and written again. Each test opens a real Tiptap editor, changes its document by
 * commands, transactions or paste events, and compares the written text with the original. The
 * expected text is mostly the original with one replacement, so any other byte that changes makes
 * the test fail.
 */
import { fireEvent } from "@testing-library/react";
import { Editor } from "@tiptap/core";
import { expect, onTestFinished, test } from "vitest";
import { PlanSource } from "./PlanSource.ts";
import { planExtensions } from "./planExtensions.ts";

/**
 * Puts many forms into one text, some of them unusual: a heading with no blank line below it, bold
 * text that ends in a full-width colon, an escaped number, a table without outer spaces, a list
 * that starts at 3, and a link whose address stands at the end.
 */
const PLAN = `# Sale
First step.

**重要：**请看 *这里*，C:\\data & more

1\\. no list

* [x] done
* [ ] open
    * inner

|SKU|Price|
|-|-:|
|a \\| b|9|

![chart](https://example.com/a.png "Sales")

3) third, see [the guide][g]
4) fourth

<img src="x.png">

[g]: https://example.com/guide
`;

/**
 * The editor must be filled from the source's own content, because `write` compares the document's
 * nodes with the ones that the source has read.
 */
function open(markdown: string) {
  const editor = new Editor({ extensions: planExtensions() });
  onTestFinished(() => editor.destroy());
  const source = new PlanSource(editor, markdown);
  editor.commands.setContent(source.content);
  function typeBehind(word: string, typed: string) {
    let position = 0;
    editor.state.doc.descendants(({ text }, start) => {
      // The walk doesn't stop at a match, so the last text node that holds the word wins, and
      // within it the first occurrence. A word that spans two nodes isn't found.
      if (text?.includes(word)) position = start + text.indexOf(word) + word.length;
    });
    editor.chain().setTextSelection(position).insertContent({ type: "text", text: typed }).run();
  }
  function paste(html: string, text: string) {
    // Stands in for the browser's clipboard, and answers any other format with an empty text.
    const getData = (format: string) => ({ "text/html": html, "text/plain": text })[format] ?? "";
    fireEvent.paste(editor.view.dom, { clipboardData: { getData } });
  }
  return { editor, typeBehind, paste, written: () => source.write(editor.state.doc) };
}

// The first check covers a document without changes, the second an edit in the second block, with
// the heading, lists, table and link address around it untouched.
test("a plan is written as it was read, and an edit changes its own block only", () => {
  const { typeBehind, written } = open(PLAN);
  expect(written()).toBe(PLAN);
  typeBehind("First", " small");
  expect(written()).toBe(PLAN.replace("First", "First small"));
});

/**
 * Each key names a test case. Some texts lack a line break at the end and one has Windows line
 * breaks, since these must survive an edit as well.
 */
const PLANS = {
  "steps in steps": "1. Prices\n   - Flasks\n     1. Lower them by 10%\n   - Hoses: leave as they are\n2. Stock\n",
  "deep indents": "1. Prices\n    * Flasks\n        1) Lower them\n    * Hoses\n2. Stock",
  "steps with text below": "3) Prices\n\n   Look at them\n   first.\n\n4) Stock\n   > Hoses\n\n\n\nEnd",
  tasks: "- [ ] Prices\n  - [x] Flasks\n    - [ ] Lower them\n  - [ ] Hoses\n- Stock\n",
  "tasks in a list, with text below": "- Prices\n  - [ ] Flasks\n\n    Lower them\n- Stock\n",
  code: "1. Run this:\n   ```sh\n   npm test\n\n     --all\n   ```\n2. Stock\n\n~~~\na *b*\n~~~\n",
  table: "| SKU | Price |\n|---|---:|\n| a_1 \\| b | 9 |\n| Hoses     | `10`|\n",
  Chinese: "## 第一步\n1. **重要：**请看 `价格`\n   - 软管：保持不变\n2. 库存——*检查*一下\n",
  addresses: "1. See https://example.com/B0_1?ref_=a&th=1\n2. [guide](https://example.com/a_(1)?b&c 'A')\n",
  references: "See [the guide][g] now\n\n[g]: https://example.com/guide\n\nPrices[^1] up\n\n[^1]: Since May\n",
  "untidy text": "Title\n===\n5 * 3 < 20 & [sic] a_b \\* &lt;\nnext __line__  \nbreak\n* C:\\data\n",
  "lines from Windows": "1. Prices\r\n   - Flasks\r\n\r\nStock\r\n",
  HTML: "<details>\n<summary>Prices</summary>\n\nStock\n\n</details>\n",
};

test.each(Object.entries(PLANS))("a letter typed behind any word changes nothing else: %s", (_name, plan) => {
  const { editor, written } = open(plan);
  const ends: number[] = [];
  editor.state.doc.descendants(({ text = "" }, start) => {
    // Finds the places behind a letter or digit that no other one follows. In "a_1" that is behind
    // the "a" and behind the "1", as an underscore is neither.
    for (const { index } of text.matchAll(/(?<=[\p{L}\d])(?![\p{L}\d])/gu)) ends.push(start + index);
  });
  // Without this, a plan that was read as empty would pass, as the loop would check nothing.
  expect(ends.length).toBeGreaterThan(1);
  for (const end of ends) {
    // The letter occurs in none of the plans, so taking it out of the result must give the plan
    // back. It is deleted again after each check, which keeps the collected positions valid.
    editor.view.dispatch(editor.state.tr.insertText("Ж", end));
    expect(written().replace("Ж", "")).toBe(plan);
    editor.view.dispatch(editor.state.tr.delete(end, end + 1));
  }
});

test.each([
  ["See C:\\data", "See", " https://example.com/B0_1?ref_=a&th=1 5 * 3 <"],
  ["See **it**", "it", " \\*\\*no\\*\\*"],
])("what is typed is written as it is, unless it would mean something else: %s", (plan, word, typed) => {
  const { typeBehind, written } = open(plan);
  // The rows hold the text as it should be written. Without its backslashes it is what gets typed:
  // " **no**" goes in, and " \*\*no\*\*" is expected, as the bare asterisks would be read as
  // markers.
  typeBehind(word, typed.replace(/\\/g, ""));
  expect(written()).toBe(plan.replace(word, word + typed));
});

test("a new step joins its list, and a removed block leaves the others as they were", () => {
  const { editor, typeBehind, written } = open("Sale\n***\n* a_1\n  1) b\n* c\n\n\nEnd");
  typeBehind("b", "!");
  // The new item takes the next number and the list's own ")" marker. Its "- " has to be escaped,
  // or it would be read as a list inside the step.
  editor.chain().splitListItem("listItem").insertContent("- new").run();
  expect(written()).toBe("Sale\n***\n* a_1\n  1) b!\n  2) \\- new\n* c\n\n\nEnd");
  // "Sale" takes six positions: four letters, and one each for the paragraph's start and end.
  editor.commands.deleteRange({ from: 0, to: 6 });
  expect(written()).toBe("***\n* a_1\n  1) b!\n  2) \\- new\n* c\n\n\nEnd");
});

test("lines that begin with a day keep it, and sizes and ranges their signs, also where they move", () => {
  const plan = "15. Juni: 30*20*10 cm, 2*3=6\n1. Juli: ~3 or ~5, 1~2~3\n31. Mai";
  const { editor, typeBehind, written } = open(plan);
  // An item carries a value where its number isn't the one above plus one: 1 and 31 here, while 15
  // is the list's start.
  expect(editor.getHTML()).toBe(
    '<ol start="15"><li><p>Juni: 30*20*10 cm, 2*3=6</p></li><li value="1"><p>Juli: ~3 or ~5, 1~2~3</p></li>' +
      '<li value="31"><p>Mai</p></li></ol><p></p>',
  );
  typeBehind("=6", "!");
  editor.chain().splitListItem("listItem").insertContent("4*5*6").run();
  // The new item becomes 16, one more than the item it was split from, and the item below keeps
  // its 1.
  expect(written()).toBe(plan.replace("=6", "=6!\n16. 4*5*6"));
  // Pasting the HTML into an empty plan has to give the same Markdown, so the numbers must also
  // survive as HTML.
  const moved = open("");
  moved.paste(editor.getHTML(), "");
  expect(moved.written()).toBe(written());
});

// With 600 steps and as many inner lists in one block, an edit in the middle may still change
// nothing but its own letter.
test("a long list keeps its form, too", () => {
  const steps = Array.from({ length: 600 }, (_, index) => `* step_${index} **now**\n    * see a_b\n`);
  const { typeBehind, written } = open(steps.join(""));
  typeBehind("step_300", "X");
  expect(written()).toBe(steps.join("").replace("step_300", "step_300X"));
});

test("a block may be emptied", () => {
  const { editor, written } = open("# Sale\n\nEnd");
  // Removes the four letters but leaves the heading itself, so the result may begin with a bare
  // "#" or with nothing.
  editor.commands.deleteRange({ from: 1, to: 5 });
  expect(written().trim()).toMatch(/^#?\s*End$/);
});

test("the window doesn't follow a link that is clicked in a plan", () => {
  const { editor } = open("See [the guide](https://example.com/guide)");
  const link = editor.view.dom.querySelector("a") as Element;
  // `fireEvent` returns false once a handler has prevented the default. The second event, which a
  // middle click sends, must be cancelable for that to show.
  expect([
    fireEvent.click(link),
    fireEvent(link, new MouseEvent("auxclick", { cancelable: true, bubbles: true })),
  ]).toEqual([false, false]);
});

// By CommonMark's rules, "**" between a punctuation mark and a letter doesn't close bold text, so
// the first two rows need more than the standard. A space behind the opening marker or a line
// break inside leaves the asterisks as text.
test.each([
  ["**重要：**请看", "<p><strong>重要：</strong>请看</p>"],
  ["**尺寸30*20：**请看", "<p><strong>尺寸30*20：</strong>请看</p>"],
  ["** 重要：**请看", "<p>** 重要：**请看</p>"],
  ["**重\n要：**请看", "<p>**重\n要：**请看</p>"],
])("bold text glued to the text behind it: %s", (markdown, html) => {
  expect(open(markdown).editor.getHTML()).toBe(html);
});

// Headings, lists and spans from elsewhere lose their form, and their lines become paragraphs.
// Several lines with tabs become a code block, which keeps the columns, while one line with a tab
// stays a paragraph. In the row with `rowspan`, the plain text has one tab before the 5, but the
// spanning cell fills the first column of that line too, so two tabs are expected.
test.each([
  ["<h2>Stock</h2><ul><li><p>Mug</p></li></ul>", "Stock\n\nMug", "Stock\n\nMug"],
  ["<div><span>Cup</span><span>1</span><span>5.00</span></div>", "Cup\n1\n5.00", "Cup\n\n1\n\n5.00"],
  ["", " 5\tmugs\n", "5\tmugs"],
  ["", "Mug\v5.00", "Mug\n\n5.00"],
  ["", "Paid\tRefund\n\t5", "```\nPaid\tRefund\n\t5\n```"],
  ["<table><tr><td rowspan=2>#1<td>12<td><tr><td><td>5</table>", "#1\t12\t\n\t5", "```\n#1\t12\t\n\t\t5\n```"],
  // Dragged from the first heading, behind an empty corner.
  [
    "<table><tr><th>Paid<th>Refund<tr><td>Mug<td>9<td><tr><td>Cup<td><td>5</table>",
    "Paid\tRefund\nMug\t9\t\nCup\t\t5",
    "```\n\tPaid\tRefund\nMug\t9\t\nCup\t\t5\n```",
  ],
  [
    "<table><tr><th aria-colindex=2>Paid<th aria-colindex=3>Refund<tr><td aria-colindex=1>Mug<td>9<td><tr><td>Cup<td><td>5</table>",
    "Paid\tRefund\nMug\t9\t\nCup\t\t5",
    "```\n\tPaid\tRefund\nMug\t9\t\nCup\t\t5\n```",
  ],
  // Dragged from beside the table, whose buttons have no heading.
  [
    "<table><tr><th>Paid<th>Refund<tr><td>9<td><td>Ship<tr><td><td>5<td>Ship</table>",
    "\nPaid\tRefund\n9\t\tShip\n\t5\tShip",
    "```\nPaid\tRefund\n9\t\tShip\n\t5\tShip\n```",
  ],
])("what is pasted into a plan is text, and a refund stays behind its price: %s", (html, text, markdown) => {
  const { paste, written } = open("");
  paste(html, text);
  expect(written()).toBe(markdown);
});

test.each([
  ["<table><tr><td>5.00</table>", "5.00", "Cup5.00"],
  ["<ul><li>red<li>blue</ul>", "red\nblue", "Cupred<br>blue"],
  ["<p>Sale</p><table><tr><td>Bag<td>2<tr><td><td>3</table>", "Sale\nBag\t2\n\t3", "CupSale<br>Bag \\| 2<br>\\| 3"],
])("a table stays whole, whatever is pasted into a cell: %s", (html, text, cell) => {
  const { typeBehind, paste, written } = open("| Mug | 9 |\n|-|-|\n| Cup | 7 |");
  // Types nothing, and merely puts the cursor at the end of the cell.
  typeBehind("Cup", "");
  paste(html, text);
  expect(written()).toBe(`| Mug | 9 |\n|-|-|\n| ${cell} | 7 |`);
});

// The plain text has lost the numbers and the strikethrough, so the form can come back from the
// HTML alone. Within a cell, the same HTML is flattened to lines joined by "<br>", since a
// Markdown table row can't hold lists or another table.
test("what is cut from a plan keeps its form, except within a table", () => {
  const steps = "2. Mug ~~12~~ 9\n   - blue\n3. Cup";
  const table = "| | Paid |\n| --- | --- |\n| Cup | 5 |";
  const { editor } = open(`${steps}\n\n${table}`);
  const { dom, text } = editor.view.serializeForClipboard(editor.state.doc.slice(0, editor.state.doc.content.size));
  expect(text).toBe("Mug 12 9\nblue\nCup\n\tPaid\nCup\t5\n");
  const { paste, written } = open("");
  paste(dom.innerHTML, text);
  expect(written().trim()).toBe(`${steps}\n\n${table}`);
  const other = open("| Mug | 9 |\n|-|-|\n| Cup | 7 |");
  other.typeBehind("Cup", "");
  other.paste(dom.innerHTML, text);
  expect(other.written()).toMatch(/\n\| CupMug 12 9<br>blue<br>Cup<br>\S* Paid<br>Cup \S* 5 \| 7 \|$/);
});
