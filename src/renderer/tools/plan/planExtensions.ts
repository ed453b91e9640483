import { Extension, type Extensions, Node } from "@tiptap/core";
import { TaskItem, TaskList } from "@tiptap/extension-list";
import { TableKit } from "@tiptap/extension-table";
import { Markdown } from "@tiptap/markdown";
import { StarterKit } from "@tiptap/starter-kit";

/** What a plan may hold, and how it is read from and written to Markdown. */
export function planExtensions(): Extensions {
  return [
    StarterKit.configure({ paragraph: false, underline: false, link: { openOnClick: false } }),
    Paragraph,
    Picture,
    TableKit.configure({ table: { resizable: true } }),
    TaskList,
    TaskItem.configure({ nested: true }),
    PlanAdjacentStrong,
    Markdown,
  ];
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
  renderMarkdown({ attrs: { src, alt, title } = {} }) {
    const address = /[\s()]/.test(src) ? `<${src}>` : src;
    return `![${alt.replace(/[[\]]/g, "\\$&")}](${address}${title ? ` ${JSON.stringify(title)}` : ""})`;
  },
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
