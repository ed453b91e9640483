import type { Editor, JSONContent } from "@tiptap/core";
import type { MarkdownManager } from "@tiptap/markdown";
import type { Node, Schema } from "@tiptap/pm/model";
import { uniq } from "es-toolkit";
import { carryOver } from "./carryOver.ts";

/** A paragraph, list, table or the like as it was read. */
interface Block {
  /** What stands between it and the block above: line breaks, and the addresses of reference links. */
  gap: string;
  markdown: string;
  /** One, except for a list that mixes tasks with other items, and for HTML. */
  nodes: Node[];
}

/**
 * A plan's Markdown as it was read. The editor's own Markdown is not the same text, so a block that hasn't been changed
 * keeps its bytes, and in a changed one only what was typed is written.
 */
export class PlanSource {
  readonly #manager: MarkdownManager;
  readonly #schema: Schema;
  readonly #blocks: Block[] = [];
  /** The addresses of reference links, which have no node. */
  readonly #definitions: string[];
  /** What stands below the last block. */
  readonly #end: string;

  constructor(
    editor: Editor,
    private readonly markdown: string,
  ) {
    this.#manager = editor.storage.markdown.manager;
    this.#schema = editor.schema;
    const tokens = this.#manager.instance.lexer(markdown);
    this.#definitions = tokens.filter(({ type }) => type === "def").map(({ raw }) => raw.trim());
    let gap = "";
    for (const { type, raw } of tokens) {
      const text = type === "space" || type === "def" ? "" : raw.replace(/^\n+/, "").trimEnd();
      if (text) {
        const start = raw.indexOf(text);
        this.#blocks.push({ gap: gap + raw.slice(0, start), markdown: text, nodes: this.#read(text) });
        gap = raw.slice(start + text.length);
      } else gap += raw;
    }
    this.#end = gap;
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
    let next = this.#blocks[0];
    let isBehindNeighbour = true;
    while (nodes.length > 0) {
      const isHere = (block: Block) => startsWith(nodes, block.nodes);
      const kept = next && isHere(next) ? next : this.#blocks.find(isHere);
      const edited = !kept && next && isEdited(next, nodes) ? next : undefined;
      const block = kept ?? edited;
      const taken = nodes.splice(0, block?.nodes.length ?? 1);
      if (block && block === next && isBehindNeighbour) written += block.gap;
      else if (written) written += "\n\n";
      written += kept?.markdown ?? this.#write(taken, edited);
      if (block) next = this.#blocks[this.#blocks.indexOf(block) + 1];
      isBehindNeighbour = block !== undefined;
    }
    const lost = this.#definitions.filter((definition) => !`${written}${this.#end}`.includes(definition));
    const text = [written, ...lost].join("\n\n") + this.#end;
    return this.markdown.includes("\r\n") ? text.replace(/\n/g, "\r\n") : text;
  }

  #read(markdown: string): Node[] {
    if (!markdown) return [];
    try {
      const { content = [] } = this.#manager.parse([markdown, ...this.#definitions].join("\n\n"));
      const nodes = content.map((json) => this.#schema.nodeFromJSON(json)).filter(isWritten);
      // The reader puts some things where the editor's own rules don't allow them.
      for (const node of nodes) node.check();
      if (nodes.length > 0 && nodes.every((node) => node.isBlock)) return nodes;
    } catch {
      // The error would quote the plan.
      console.warn("[PlanTabHost] a block of the plan is shown as its source");
    }
    // What the editor can't hold must not get lost.
    return [this.#schema.node("codeBlock", null, this.#schema.text(markdown))];
  }

  /** The plainest text that reads as these nodes. */
  #write(nodes: Node[], edited?: Block): string {
    if (edited && isShownAsSource(edited)) return nodes.map(({ textContent }) => textContent).join("\n\n");
    const after = this.#serialize(nodes);
    const rewrites = [withoutEscapes, withPlainAddresses, (text: string) => text];
    const texts = rewrites.map((rewrite) => rewrite(after));
    if (edited) {
      const change = { before: this.#serialize(edited.nodes), after };
      const carry = carryOver(edited.markdown, change);
      texts.unshift(...rewrites.map((rewrite) => carry((added) => rewrite(withMarkersOf(edited.markdown, added)))));
    }
    let closest: string | undefined;
    for (const text of uniq(texts)) {
      const read = this.#read(text);
      if (read.length === nodes.length && startsWith(nodes, read)) return text;
      // Markdown can't hold all that the editor can, such as a space at the end of a line.
      if (this.#serialize(read) === after) closest ??= text;
    }
    return closest ?? after;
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

/** Whether the first nodes are what has become of the block, which then stands nowhere further down. */
function isEdited(block: Block, nodes: Node[]): boolean {
  return block.nodes.every(
    (read, index) => nodes[index]?.type === read.type && !nodes.some((node, place) => place > index && node.eq(read)),
  );
}

function isShownAsSource({ markdown, nodes: [node] }: Block): boolean {
  return node?.type.name === "codeBlock" && node.textContent === markdown;
}

/** An item with another marker would start a list of its own. */
function withMarkersOf(original: string, added: string): string {
  const bullet = /^\s*([-*+]) /m.exec(original)?.[1] ?? "-";
  const numberEnd = /^\s*\d+([.)]) /m.exec(original)?.[1] ?? ".";
  return added.replace(/^(\s*)- /gm, `$1${bullet} `).replace(/^(\s*\d+)\. /gm, `$1${numberEnd} `);
}

function withoutEscapes(markdown: string): string {
  return markdown
    .replace(/\\([\\`*_[\]~])/g, "$1")
    .replace(/&lt;/g, "<")
    .replace(/&gt;/g, ">")
    .replace(/&amp;/g, "&");
}

function withPlainAddresses(markdown: string): string {
  return markdown.replace(/\bhttps?:\/\/\S+/g, withoutEscapes);
}
