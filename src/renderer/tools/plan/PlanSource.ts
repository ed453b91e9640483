import type { Editor, JSONContent } from "@tiptap/core";
import type { MarkdownManager } from "@tiptap/markdown";
import type { Node, Schema } from "@tiptap/pm/model";

/** A paragraph, list, table or the like as it was read. */
interface Block {
  markdown: string;
  /** The line breaks behind it. */
  gap: string;
  /** One, except for a list that mixes tasks with other items, and for HTML. */
  nodes: Node[];
}

/**
 * A plan's Markdown as it was read. The editor's own Markdown is not the same text, so only the blocks that have
 * been changed are written by it: all others keep their bytes.
 */
export class PlanSource {
  readonly #manager: MarkdownManager;
  readonly #blocks: Block[] = [];
  /** The addresses of reference links, which have no node. */
  readonly #definitions: string[];

  constructor(
    editor: Editor,
    private readonly markdown: string,
  ) {
    this.#manager = editor.storage.markdown.manager;
    const tokens = this.#manager.instance.lexer(markdown);
    this.#definitions = tokens.filter(({ type }) => type === "def").map(({ raw }) => raw.trim());
    for (const { type, raw } of tokens) {
      const last = this.#blocks.at(-1);
      // A blank line comes as a token of its own, or as the start or end of a block.
      if (last && (type === "space" || type === "def" || raw.startsWith("\n"))) last.gap = "\n\n";
      if (type === "space" || type === "def") continue;
      const text = raw.replace(/^\n+/, "").trimEnd();
      const nodes = this.#parse(editor.schema, text);
      this.#blocks.push({ markdown: text, gap: /\n\s*\n$/.test(raw) ? "\n\n" : "\n", nodes });
    }
  }

  get content(): JSONContent {
    const content = this.#blocks.flatMap(({ nodes }) => nodes.map((node) => node.toJSON()));
    return { type: "doc", content: content.length > 0 ? content : [{ type: "paragraph" }] };
  }

  write(doc: Node): string {
    const nodes = doc.children.filter(isWritten);
    const read = this.#blocks.flatMap((block) => block.nodes);
    if (nodes.length === read.length && startsWith(nodes, read)) return this.markdown;

    let written = "";
    let previous: Block | undefined;
    while (nodes.length > 0) {
      const isNext = (block: Block) => startsWith(nodes, block.nodes);
      const following = previous && this.#blocks[this.#blocks.indexOf(previous) + 1];
      const block = following && isNext(following) ? following : this.#blocks.find(isNext);
      const taken = nodes.splice(0, block?.nodes.length ?? 1);
      if (written) written += previous && block && block === following ? previous.gap : "\n\n";
      written += block?.markdown ?? this.#serialize(taken);
      previous = block;
    }
    return `${[written, ...this.#definitions].join("\n\n")}\n`;
  }

  #parse(schema: Schema, markdown: string): Node[] {
    try {
      const { content = [] } = this.#manager.parse([markdown, ...this.#definitions].join("\n\n"));
      const nodes = content.map((json) => schema.nodeFromJSON(json)).filter(isWritten);
      if (nodes.length > 0 && nodes.every((node) => node.isBlock)) return nodes;
    } catch (error) {
      console.warn("[PlanTabHost] a block of the plan is shown as its source", { error });
    }
    // What the editor can't hold must not get lost.
    return [schema.node("codeBlock", null, schema.text(markdown))];
  }

  #serialize(nodes: Node[]): string {
    return this.#manager.serialize({ type: "doc", content: nodes.map((node) => node.toJSON()) }).trim();
  }
}

/** Markdown has no empty paragraph, and the editor adds one behind a list or table by itself. */
function isWritten(node: Node): boolean {
  return node.type.name !== "paragraph" || node.childCount > 0;
}

function startsWith(nodes: Node[], start: Node[]): boolean {
  return start.every((node, index) => nodes[index]?.eq(node));
}
