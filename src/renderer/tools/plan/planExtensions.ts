import { Extension, type Extensions, Mark, Node } from "@tiptap/core";
import { OrderedList, TaskItem, TaskList } from "@tiptap/extension-list";
import { renderTableToMarkdown, Table, TableKit } from "@tiptap/extension-table";
import { Markdown } from "@tiptap/markdown";
import { Fragment, Slice } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import type { EditorProps } from "@tiptap/pm/view";
import { StarterKit } from "@tiptap/starter-kit";
import { PastedText } from "../../ui-kit/PastedText.ts";

/** What a plan may hold, and how it is read from and written to Markdown. */
export function planExtensions(): Extensions {
  return [
    StarterKit.configure({ paragraph: false, underline: false, orderedList: false, link: false }),
    Paragraph,
    NumberedList,
    Link,
    Picture,
    TableKit.configure({ table: false }),
    PlainTable.configure({ resizable: true }),
    TaskList,
    TaskItem.configure({ nested: true }),
    PlanAdjacentStrong,
    Markdown,
    PastedText.configure({ heldOf }),
    PastedLines,
  ];
}

/**
 * Without empty lines and the spaces around the others, which Markdown doesn't keep. In HTML a tab may be several spaces, and
 * the amounts of spreadsheets have some beside theirs.
 */
const heldOf = (text: string) =>
  text
    .replace(/\u00a0/g, " ")
    .replace(/^ +| +$/gm, "")
    .replace(/ *\t *| {2,}/g, "\t")
    .split("\n")
    .filter(Boolean)
    .join("\n");

/** Nor does it keep a tab before a line: the refund in a row without an order would move under the price. */
const PastedLines = Extension.create({
  name: "pastedLines",
  addProseMirrorPlugins: () => [new Plugin({ props: { clipboardTextParser: readLines } })],
});

const readLines: EditorProps["clipboardTextParser"] = (text, { parent }, _isPlain, { state: { schema } }) => {
  if (parent.type.spec.code) return new Slice(Fragment.from(schema.text(text)), 0, 0);
  const lines = text.split("\n").filter((line) => line.trim());
  if (lines.length > 1 && /^ |\t/m.test(text))
    return new Slice(Fragment.from(schema.node("codeBlock", null, schema.text(text))), 0, 0);
  return Slice.maxOpen(Fragment.from(lines.map((line) => schema.node("paragraph", null, schema.text(line)))));
};

/** Unlike the usual one it keeps a picture that stands alone, and its text never turns into a list or a heading. */
const Paragraph = Node.create({
  name: "paragraph",
  priority: 1000,
  group: "block",
  content: "inline*",
  parseHTML: () => [{ tag: "p" }],
  renderHTML: () => ["p", 0],
  parseMarkdown: (token, { createNode, parseInline }) => createNode("paragraph", {}, parseInline(token.tokens ?? [])),
  renderMarkdown: (node, { renderChildren }) =>
    renderChildren(node.content ?? [])
      .replace(/^( *\d+)([.)] )/gm, "$1\\$2")
      .replace(/^( *)(#{1,6} |[-+] |[-=]{2,}$)/gm, "$1\\$2"),
});

/** The library's own reader of numbered lists puts steps below the wrong one. Without it they are read like others. */
const NumberedList = OrderedList.extend({
  markdownTokenizer: null as never,
  parseMarkdown: ({ ordered, start, items = [] }, { createNode, parseChildren }) =>
    ordered ? createNode("orderedList", { start: start ?? 1 }, parseChildren(items)) : [],
});

/** An address that stands for itself is no link here but text, so that it is written as it is typed. */
const Link = Mark.create({
  name: "link",
  priority: 1000,
  inclusive: false,
  addAttributes: () => ({ href: { default: "" }, title: { default: null } }),
  parseHTML: () => [{ tag: "a[href]" }],
  renderHTML: ({ HTMLAttributes }) => ["a", HTMLAttributes, 0],
  parseMarkdown({ raw, href, title, tokens = [] }, { parseInline, applyMark }) {
    const content = parseInline(tokens);
    return raw?.startsWith("[") ? applyMark("link", content, { href, title }) : content;
  },
  renderMarkdown({ content = [], attrs: { href, title } = {} }, { renderChildren }) {
    return `[${renderChildren(content)}](${writeTarget(href, title)})`;
  },
  addProseMirrorPlugins: () => [new Plugin({ props: { handleDOMEvents: { click: stayHere, auxclick: stayHere } } })],
});

/** The window would follow a link on any click that nobody has handled. */
function stayHere(_view: unknown, event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest("a")) event.preventDefault();
}

function writeTarget(address: string, title: string | null): string {
  return `${/[\s()]/.test(address) ? `<${address}>` : address}${title ? ` ${JSON.stringify(title)}` : ""}`;
}

/** Not padded: one more letter in a cell would change all rows. */
const PlainTable = Table.extend({
  renderMarkdown: (node, helpers) =>
    renderTableToMarkdown(node, helpers)
      .replace(/ {2,}\|/g, " |")
      .replace(/^[-:| ]+$/m, (line) => line.replace(/-+/g, "---")),
});

/** Shown by its name: loading a picture would send its address to its host. */
const Picture = Node.create({
  name: "image",
  group: "inline",
  inline: true,
  atom: true,
  addAttributes: () => ({ src: { default: "" }, alt: { default: "" }, title: { default: null } }),
  parseHTML: () => [{ tag: "span[data-picture]" }],
  renderHTML: ({ node, HTMLAttributes }) => [
    "span",
    { ...HTMLAttributes, "data-picture": "" },
    node.attrs.alt || node.attrs.src,
  ],
  parseMarkdown: ({ href, text, title }, { createNode }) => createNode("image", { src: href, alt: text, title }),
  renderMarkdown: ({ attrs: { src, alt, title } = {} }) =>
    `![${alt.replace(/[[\]]/g, "\\$&")}](${writeTarget(src, title)})`,
});

/** Chinese has no spaces, and Markdown's own rule finds no bold text in "**重要：**请看". */
const PlanAdjacentStrong = Extension.create({
  name: "planAdjacentStrong",
  markdownTokenizer: {
    name: "planAdjacentStrong",
    level: "inline",
    start: "**",
    tokenize(source, _tokens, lexer) {
      const [raw, text] = /^\*\*([^\s*](?:[^*\n]*?[^\s*])?)\*\*(?=\S)/.exec(source) ?? [];
      return text ? { type: "strong", raw, text, tokens: lexer.inlineTokens(text) } : undefined;
    },
  },
});
