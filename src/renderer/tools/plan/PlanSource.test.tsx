import { Editor } from "@tiptap/core";
import { expect, onTestFinished, test } from "vitest";
import { PlanSource } from "./PlanSource.ts";
import { planExtensions } from "./planExtensions.ts";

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

function open(markdown: string) {
  const editor = new Editor({ extensions: planExtensions() });
  onTestFinished(() => editor.destroy());
  const source = new PlanSource(editor, markdown);
  editor.commands.setContent(source.content);
  function typeBehind(word: string, typed: string) {
    let position = 0;
    editor.state.doc.descendants(({ text }, start) => {
      if (text?.includes(word)) position = start + text.indexOf(word) + word.length;
    });
    editor.view.dispatch(editor.state.tr.insertText(typed, position));
  }
  return { editor, typeBehind, written: () => source.write(editor.state.doc) };
}

test("a plan is written as it was read, and an edit changes its own block only", () => {
  const { typeBehind, written } = open(PLAN);
  expect(written()).toBe(PLAN);
  typeBehind("First", " small");
  expect(written()).toBe(PLAN.replace("\nFirst", "\n\nFirst small"));
});

test.each([
  ["**重要：**请看", "请看", "**重要：**请看X"],
  ["1\\. no list", "list", "1\\. no listX"],
  ["\\# no heading", "heading", "\\# no headingX"],
  ["- [x] done\n- [ ] open", "open", "- [x] done\n- [ ] openX"],
  ['See ![a](<b c.png> "d") here', "here", 'See ![a](<b c.png> "d") hereX'],
  ["| a |\n|---|\n| b \\| c |", "c", "| a       |\n| ------- |\n| b \\| cX |"],
])("an edited block keeps what it holds: %s", (markdown, word, expected) => {
  const { typeBehind, written } = open(markdown);
  typeBehind(word, "X");
  expect(written()).toBe(`${expected}\n`);
});

test.each([
  ["**重要：**请看", "<p><strong>重要：</strong>请看</p>"],
  ["** 重要：**请看", "<p>** 重要：**请看</p>"],
  ["**重\n要：**请看", "<p>**重\n要：**请看</p>"],
])("bold text glued to the text behind it: %s", (markdown, html) => {
  expect(open(markdown).editor.getHTML()).toBe(html);
});
