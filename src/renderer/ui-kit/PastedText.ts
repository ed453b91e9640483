import { Extension } from "@tiptap/core";
import { closeHistory } from "@tiptap/pm/history";
import type { Node } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { textWithCells } from "./textWithCells.ts";

/** Editors write it into what is copied from them. */
const FROM_EDITOR = "data-pm-slice";

/**
 * What is pasted or dropped is text. Only what comes from an editor keeps its chips, lists and tables: pages place their
 * texts by CSS, of which an editor knows nothing, and "1" and "5.00" side by side would become "15.00".
 */
export const PastedText = Extension.create({
  name: "pastedText",
  // Whoever else looks at what is pasted sees the text that stays.
  priority: 1000,

  /** It is a step of its own: undo takes back neither what was typed before it nor what was typed after it. */
  dispatchTransaction({ transaction, next }) {
    const isBrought = ["paste", "drop"].includes(transaction.getMeta("uiEvent"));
    next(isBrought ? closeHistory(transaction) : transaction);
    if (isBrought) next(closeHistory(this.editor.state.tr));
  },

  addProseMirrorPlugins() {
    let brought: DataTransfer | null = null;
    return [
      new Plugin({
        props: {
          handleDOMEvents: {
            paste(_view, event) {
              brought = event.clipboardData;
            },
            drop(_view, event) {
              brought = event.dataTransfer;
            },
          },
          clipboardTextSerializer: ({ content }) => textOf(content.content),
          transformPastedHTML: (html) => (html.includes(FROM_EDITOR) || !brought?.getData("text/plain") ? html : ""),
          transformPasted(slice, view) {
            const text = brought?.getData("text/plain").replace(/\r\n?/g, "\n");
            if (!text || view.dragging) return slice;
            const seen = textWithCells(text, brought?.getData("text/html") ?? "");
            // A page may say that it is an editor.
            if (textOf(slice.content.content) === seen) return slice;
            const { $from } = view.state.selection;
            return view.someProp("clipboardTextParser", (parse) => parse(seen, $from, true, view)) ?? slice;
          },
        },
      }),
    ];
  },
});

export function textOf(nodes: readonly Node[], separator = nodes[0]?.isInline ? "" : "\n"): string {
  const texts = nodes.map((node) => {
    if (node.isLeaf) return node.text ?? node.type.spec.toText?.({ node }) ?? "";
    return textOf(node.children, node.type.name === "tableRow" ? "\t" : undefined);
  });
  return texts.join(separator);
}
