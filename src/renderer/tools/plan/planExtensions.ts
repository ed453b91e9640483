import { listNumbers, TIMES_SIGN } from "@korvane/protocol";
import { Extension, type Extensions, Mark, Node } from "@tiptap/core";
import { ListItem, OrderedList, TaskItem, TaskList } from "@tiptap/extension-list";
import { renderTableToMarkdown, Table, TableCell, TableHeader, TableRow } from "@tiptap/extension-table";
import { Markdown } from "@tiptap/markdown";
import { closeHistory } from "@tiptap/pm/history";
import { DOMSerializer, Fragment, Slice } from "@tiptap/pm/model";
import { Plugin, Selection } from "@tiptap/pm/state";
import { handlePaste as fillCells, isInTable } from "@tiptap/pm/tables";
import type { EditorProps } from "@tiptap/pm/view";
import { StarterKit } from "@tiptap/starter-kit";
import { uniqBy } from "es-toolkit";
import { readAsShown } from "../../shell/copiedAsShown.ts";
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
    // Markdown has no other blocks in a cell: the orders in a mail's tables of tables would get lost. Nor are cells merged,
    // or columns as wide as they were. Reading that from each cell's table takes half a minute for 5,000 rows.
    ...[TableHeader, TableCell].map((cell) =>
      cell.extend({
        content: "paragraph+",
        addAttributes() {
          const always = (value: number | null) => ({ default: value, parseHTML: () => value });
          return { ...this.parent?.(), colspan: always(1), rowspan: always(1), colwidth: always(null) };
        },
      }),
    ),
    TaskList,
    TaskItem.configure({ nested: true }),
    PlanAdjacentStrong,
    MarkdownWithFigures,
    PastedText.configure({ heldOf }),
    PastedLines,
    CopiedText,
  ];
}

/**
 * Without empty lines and the spaces around the others, which Markdown doesn't keep. In HTML a tab may be several spaces, and
 * so may the one within an amount. Only the text has the marks of a list, from Word and LibreOffice, before words that may
 * look like another ("• No. 5"), and the quotes that spreadsheets put around a cell of several lines. Any other sign counts:
 * of "✅" and "❌", which mails hold as pictures, the HTML would leave nothing.
 */
const heldOf = (text: string) =>
  text
    .replace(/"/g, "")
    .replace(/\u00a0/g, " ")
    .replace(/^ +| +$/gm, "")
    .replace(/ +/g, " ")
    .replace(/ ?\t ?/g, " ")
    .replace(/^(([•◦▪·☑☐o§*–-]|\w{1,4}[.)]) )+/gm, "")
    .split("\n")
    .filter(Boolean)
    .join("\n");

/** Nor does it keep a tab before a line: the refund in a row without an order would move under the price. */
const PastedLines = Extension.create({
  name: "pastedLines",
  addProseMirrorPlugins: () => [
    new Plugin({ props: { clipboardTextParser: readLines, transformPasted: withoutOnlyCell, handlePaste: fillTable } }),
  ],
});

const readLines: EditorProps["clipboardTextParser"] = (text, { parent }, _isPlain, { state }) => {
  const { schema } = state;
  if (parent.type.spec.code) return new Slice(Fragment.from(schema.text(text)), 0, 0);
  const lines = text.split("\n").filter((line) => line.trim());
  const toParagraph = (line: string) => schema.node("paragraph", null, line ? schema.text(line) : undefined);
  const toCell = (words: string) => schema.node("tableCell", null, toParagraph(words));
  const toRow = (line: string) => schema.node("tableRow", null, line.split("\t").map(toCell));
  if (isInTable(state)) {
    // An empty row holds its tabs, and stays: the prices below it belong to the products beside them.
    const rows = text.split("\n").filter(Boolean).map(toRow);
    const isTable = text.includes("\t") && uniqBy(rows, ({ childCount }) => childCount).length === 1;
    if (isTable) return new Slice(Fragment.from(rows), 0, 0);
    // Text with a table in it would overwrite the cells around. Markdown holds no tabs in a cell.
    return Slice.maxOpen(Fragment.from(lines.map((line) => toParagraph(line.replaceAll("\t", " | ")))));
  }
  if (lines.length > 1 && /^ |\t/m.test(text))
    return new Slice(Fragment.from(schema.node("codeBlock", null, schema.text(text))), 0, 0);
  return Slice.maxOpen(Fragment.from(lines.map(toParagraph)));
};

/** A single cell, such as a price, is its text. As a table it would cut a sentence in two, and replace a whole cell. */
const withoutOnlyCell: EditorProps["transformPasted"] = (slice) => {
  let { content } = slice;
  while (content.childCount === 1 && content.firstChild?.type.spec.tableRole) content = content.firstChild.content;
  return content === slice.content || content.firstChild?.type.spec.tableRole
    ? new Slice(withEvenRows(slice.content), slice.openStart, slice.openEnd)
    : Slice.maxOpen(content);
};

/** What a row lacks is at its end. The library puts it in front of some, whose prices then stand under another heading. */
function withEvenRows({ content }: Fragment): Fragment {
  const width = Math.max(...content.map(({ childCount }) => childCount));
  return Fragment.from(
    content.map((node) => {
      if (node.isTextblock || node.isLeaf) return node;
      if (node.type.name !== "tableRow") return node.copy(withEvenRows(node.content));
      const missing = Array.from({ length: width - node.childCount }, () =>
        node.type.schema.node("tableCell", null, node.type.schema.node("paragraph")),
      );
      return node.copy(node.content.append(Fragment.from(missing)));
    }),
  );
}

/** The library's own text has neither marks nor ticks, and each cell on a line of its own. */
const CopiedText = Extension.create({
  name: "copiedText",
  priority: 1000,
  addProseMirrorPlugins: () => [new Plugin({ props: { clipboardTextSerializer: writeAsShown } })],
});

const writeAsShown: EditorProps["clipboardTextSerializer"] = ({ content }, { dom, state }) => {
  for (let part = content; part.childCount === 1 && part.firstChild?.isBlock; part = part.firstChild.content) {
    // A single text goes without the mark of its list, as it does from other pages.
    if (part.firstChild.isTextblock) return textOf(part.firstChild.children);
  }
  const root = document.createElement("div");
  const shell = content.firstChild?.type.spec.tableRole === "row" ? document.createElement("table") : root;
  if (shell !== root) root.append(shell);
  shell.append(DOMSerializer.fromSchema(state.schema).serializeFragment(content));
  root.className = dom.className;
  root.style.userSelect = "text";
  const { $from } = state.selection;
  let first = shell.firstElementChild;
  for (let depth = 1; first; depth++, first = first.firstElementChild) {
    if (first instanceof HTMLOListElement) first.start += $from.index(depth);
    if (first instanceof HTMLLIElement && $from.parentOffset > 0) first.dataset.mark = "";
  }
  return readAsShown(root, dom.parentElement ?? dom).text;
};

/** A table among texts would tear this one in two, and a price off its product: its lines fill cells, too. */
const fillTable: EditorProps["handlePaste"] = (view, event, slice) => {
  view.dispatch(closeHistory(view.state.tr));
  if (fillCells(view, event, slice)) {
    // The filled cells stay selected, so the next letter would take the place of a price.
    const { doc, selection, tr } = view.state;
    view.dispatch(closeHistory(tr).setSelection(Selection.near(doc.resolve(selection.to), -1)));
    return true;
  }
  const { content } = slice.content;
  if (!isInTable(view.state) || content.every(({ type }) => type.name === "paragraph" || type.isInline)) return false;
  return view.pasteText(textOf(content), event);
};

/** Unlike the usual one it keeps a picture that stands alone, and its text never turns into a list or a heading. */
const Paragraph = Node.create({
  name: "paragraph",
  priority: 1000,
  group: "block",
  content: "inline*",
  parseHTML: () => [
    { tag: "p" },
    // What holds a table only gives it its place, as in mails.
    { tag: ":is(table, tbody, tr, td, th):has(table)", skip: true, priority: 100 },
    // In a cell their lines are paragraphs. They would tear the table in two.
    {
      tag: "ul, ol, li, h1, h2, h3, h4, h5, h6, blockquote, pre, hr",
      skip: true,
      context: "tableCell//|tableHeader//",
      priority: 100,
    },
  ],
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
