import { listNumbers, TIMES_SIGN } from "@korvane/protocol";
import { Extension, type Extensions, Mark, Node } from "@tiptap/core";
import { ListItem, OrderedList, TaskItem, TaskList } from "@tiptap/extension-list";
import { renderTableToMarkdown, Table, TableCell, TableHeader, TableRow } from "@tiptap/extension-table";
import { Markdown } from "@tiptap/markdown";
import { Fragment, type ResolvedPos, Slice } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { isInTable } from "@tiptap/pm/tables";
import type { EditorView } from "@tiptap/pm/view";
import { StarterKit } from "@tiptap/starter-kit";
import { PastedText, textOf } from "../../ui-kit/PastedText.ts";

/** What a plan may hold, and how it is read from and written to Markdown. */
export function planExtensions(): Extensions {
  return [
    StarterKit.configure({ paragraph: false, underline: false, orderedList: false, listItem: false, link: false }),
    Paragraph,
    NumberedList,
    NumberedItem,
    Link,
    Picture,
    PlainTable.configure({ resizable: true }),
    TableRow,
    // Markdown has no other blocks in a cell.
    ...[TableHeader, TableCell].map((cell) => cell.extend({ content: "paragraph+" })),
    TaskList,
    TaskItem.configure({ nested: true }),
    PlanAdjacentStrong,
    MarkdownWithFigures,
    PastedText,
    PastedLines,
  ];
}

/** Markdown keeps no tab before a line: the refund in a row without an order would move under the price. */
const PastedLines = Extension.create({
  name: "pastedLines",
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        clipboardTextParser: readLines,
        // A list in a cell would tear the table in two.
        transformPasted: (slice, view) =>
          isInTable(view.state)
            ? readLines(textOf(slice.content.content), view.state.selection.$from, true, view)
            : slice,
      },
    }),
  ],
});

function readLines(copied: string, { parent }: ResolvedPos, _isPlain: boolean, { state }: EditorView): Slice {
  const { schema } = state;
  const text = copied.replace(/^\n+|\n+$/g, "");
  const lines = text.split("\n").filter((line) => line.trim());
  const isInCell = isInTable(state);
  if (parent.type.spec.code || (!isInCell && lines.length > 1 && /^ |\t/m.test(text))) {
    const code = schema.text(text);
    return new Slice(Fragment.from(parent.type.spec.code ? code : schema.node("codeBlock", null, code)), 0, 0);
  }
  const toText = (line: string) => schema.text(isInCell ? line.replaceAll("\t", " | ") : line);
  return Slice.maxOpen(Fragment.from(lines.map((line) => schema.node("paragraph", null, toText(line)))));
}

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
  parseMarkdown({ ordered, items = [] }, { createNode, parseChildren }) {
    if (!ordered) return [];
    const numbers = listNumbers(items.map(({ raw = "" }) => Number.parseInt(raw, 10)));
    const nodes = parseChildren(items).map((item, index) => {
      const number = numbers[index] ?? null;
      return index > 0 && number !== (numbers[index - 1] ?? 0) + 1 ? { ...item, attrs: { value: number } } : item;
    });
    return createNode("orderedList", { start: numbers[0] ?? 1 }, nodes);
  },
  renderMarkdown({ attrs, content = [] }, { renderChild }) {
    let number = (attrs?.start ?? 1) - 1;
    const lines = content.map((item) => {
      number = item.attrs?.value ?? number + 1;
      // The item adds the start, of which it takes none for 1.
      return renderChild?.(item, number - (attrs?.start || 1));
    });
    return lines.join("\n");
  },
});

/** It counts on from the one above, unless it has a number of its own: a line may begin with a day, as in "31. Mai". */
const NumberedItem = ListItem.extend({
  addAttributes: () => ({
    value: {
      default: null,
      keepOnSplit: false,
      parseHTML(item: HTMLLIElement) {
        const above = item.previousElementSibling as HTMLLIElement | null;
        // One that counts on doesn't say its number.
        const next = above ? above.value && above.value + 1 : (item.parentElement as HTMLOListElement | null)?.start;
        return item.value && item.value !== next ? item.value : null;
      },
    },
  }),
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

/** As in the chat, "10*20*30cm" is a size and "3~5 days" a range: neither sign marks the text between two of them. */
const MarkdownWithFigures = Markdown.extend({
  onBeforeCreate(event) {
    this.parent?.(event);
    this.editor.markdown?.instance.use({
      hooks: { emStrongMask: (source) => source.replace(TIMES_SIGN, "+") },
      // What is undefined is text, and false leaves it to the library.
      tokenizer: {
        emStrong: (source, masked) => (masked.at(-source.length) === source[0] ? false : undefined),
        del: (source) => (source.startsWith("~~") ? false : undefined),
      },
    });
  },
});

const ADJACENT_STRONG = new RegExp(`^\\*\\*(?![\\s*])((?:[^*\\n]|${TIMES_SIGN.source})+?)(?<!\\s)\\*\\*(?=\\S)`, "u");

/** Chinese has no spaces, and Markdown's own rule finds no bold text in "**重要：**请看". */
const PlanAdjacentStrong = Extension.create({
  name: "planAdjacentStrong",
  markdownTokenizer: {
    name: "planAdjacentStrong",
    level: "inline",
    start: "**",
    tokenize(source, _tokens, lexer) {
      const [raw, text] = ADJACENT_STRONG.exec(source) ?? [];
      return text ? { type: "strong", raw, text, tokens: lexer.inlineTokens(text) } : undefined;
    },
  },
});
