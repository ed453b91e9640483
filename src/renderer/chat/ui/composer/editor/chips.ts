import { BiDashboardReference, ChatReference, check } from "@korvane/protocol";
import { Node, type NodeViewRenderer } from "@tiptap/core";
import type { Node as DocumentNode } from "@tiptap/pm/model";
import { kebabCase } from "es-toolkit";
import type { FileReferenceItem } from "../pickers/fileReferences.ts";
import type { ComposerSkill } from "../pickers/skillSources.ts";

/** What stands in the sentence as one piece, in the form in which the editor takes and gives its nodes. */
export type Chip =
  | { type: "skill"; attrs: { skillId: string; skillName: string; slug: string; source: string } }
  | { type: "fileRef"; attrs: FileReferenceItem }
  | { type: "biDashboardRef"; attrs: Omit<BiDashboardReference, "context"> & { context: BoardContext | null } };

type BoardContext = NonNullable<BiDashboardReference["context"]>;
type Attributes = Record<string, string | null>;

const CHIP_KINDS: Record<Chip["type"], { htmlType: string; defaults: Attributes }> = {
  skill: { htmlType: "skill", defaults: { skillId: "", skillName: "", slug: "", source: "" } },
  fileRef: {
    htmlType: "file-ref",
    defaults: { referenceId: "", title: "", locator: "", kind: "artifact", locatorType: "artifactId", mimeType: null },
  },
  biDashboardRef: {
    htmlType: "bi-dashboard-ref",
    defaults: { placeholderId: "", title: "", locator: "", locatorType: "nodeId", context: null },
  },
};

export function skillChip({ id, name, slug, source = "" }: ComposerSkill): Chip {
  return { type: "skill", attrs: { skillId: id, skillName: name, slug, source } };
}

export function boardChip({ placeholderId, title, locatorType, locator, context }: BiDashboardReference): Chip {
  return { type: "biDashboardRef", attrs: { placeholderId, title, locatorType, locator, context: context ?? null } };
}

export function boardOf({
  context,
  ...board
}: Extract<Chip, { type: "biDashboardRef" }>["attrs"]): BiDashboardReference {
  return { ...board, ...(context && { context }) };
}

export function chipOf(node: DocumentNode | null | undefined): Chip | undefined {
  return node && node.type.name in CHIP_KINDS ? ({ type: node.type.name, attrs: node.attrs } as Chip) : undefined;
}

/** As HTML. Any page can put a chip on the clipboard, unseen, that would attach a file or load a skill. */
const copiedChips = new Set<string>();

/** The three node types. Their HTML carries their attributes, so that a chip can be copied into another editor. */
export function chipNodes(drawChip: NodeViewRenderer): Node[] {
  return Object.entries(CHIP_KINDS).map(([name, { htmlType, defaults }]) => {
    // A board's captured figures stay off the clipboard.
    const copied = Object.keys(defaults).filter((key) => key !== "context");
    const htmlName = (key: string) => `data-${kebabCase(key)}`;
    function readHtml(span: HTMLElement) {
      const read = copied.map((key) => [key, span.getAttribute(htmlName(key)) ?? defaults[key]]);
      const attrs = { ...defaults, ...Object.fromEntries(read) };
      return copiedChips.has(keyOf(attrs)) && canBeSent({ type: name, attrs } as Chip) && attrs;
    }
    const keyOf = (attrs: Record<string, unknown>) =>
      JSON.stringify([name, ...copied.map((key) => attrs[key] ?? null)]);
    return Node.create({
      name,
      group: "inline",
      inline: true,
      atom: true,
      addAttributes: () =>
        Object.fromEntries(
          Object.entries(defaults).map(([key, value]) => [
            key,
            { default: value, rendered: false, parseHTML: () => null },
          ]),
        ),
      parseHTML: () => [{ tag: `span[data-type="${htmlType}"]`, getAttrs: readHtml }],
      renderHTML({ node }) {
        copiedChips.add(keyOf(node.attrs));
        const carried = Object.fromEntries(copied.map((key) => [htmlName(key), node.attrs[key]]));
        return ["span", { "data-type": htmlType, ...carried }, plainTextOf(node)];
      },
      renderText: ({ node }) => plainTextOf(node),
      addNodeView: () => drawChip,
    });
  });
}

function plainTextOf({ type, attrs }: DocumentNode): string {
  if (type.name === "skill") return `/${attrs.slug}`;
  return type.name === "fileRef" ? `@${attrs.title}` : `[${attrs.title}]`;
}

/** Any other copied chip, such as a metric without its figures, could be neither saved nor sent. It arrives as its text. */
function canBeSent({ type, attrs }: Chip): boolean {
  if (type === "skill") return attrs.skillId.trim() !== "" && attrs.slug.trim() !== "";
  return type === "fileRef" ? check(ChatReference, attrs).ok : check(BiDashboardReference, boardOf(attrs)).ok;
}
