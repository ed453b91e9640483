import { Extension } from "@tiptap/core";
import { closeHistory } from "@tiptap/pm/history";
import type { Node } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { fillFirstRow, textWithCells } from "./textWithCells.ts";

/** Written by the browser where a selection begins or ends between two cells or paragraphs. It is no line of the text. */
const SELECTION_EDGE = '<br class="Apple-interchange-newline">';

interface PastedTextOptions {
  /** What the editor can hold of a text. */
  heldOf(text: string): string;
}

/**
 * What is pasted or dropped says the same as where it was copied. Pages place their texts by CSS, of which an editor knows
 * nothing: "1" and "5.00" side by side would become "15.00", and fields empty. So the HTML gives chips, tables and the like
 * only where it says what the plain text says, which the browser has written as it was seen.
 */
export const PastedText = Extension.create<PastedTextOptions>({
  name: "pastedText",
  // Whoever else looks at what is pasted sees the text that stays.
  priority: 1000,
  addOptions: () => ({ heldOf: (text) => text }),

  /** It is a step of its own: undo takes back neither what was typed before it nor what was typed after it. */
  dispatchTransaction({ transaction, next }) {
    const isBrought = ["paste", "drop"].includes(transaction.getMeta("uiEvent"));
    next(isBrought ? closeHistory(transaction) : transaction);
    if (isBrought) next(closeHistory(this.editor.state.tr));
  },

  addProseMirrorPlugins() {
    const { heldOf } = this.options;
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
          transformPastedHTML(html) {
            const { body } = new DOMParser().parseFromString(html, "text/html");
            const isFilled = fillFirstRow(body, brought?.getData("text/plain") ?? "");
            return (isFilled ? body.innerHTML : html).replaceAll(SELECTION_EDGE, "");
          },
          transformPasted(slice, view) {
            const text = brought?.getData("text/plain").replace(/\r\n?/g, "\n");
            if (!text || view.dragging) return slice;
            const html = brought?.getData("text/html") ?? "";
            const seen = textWithCells(text, html);
            if (html && heldOf(textOf(slice.content.content)) === heldOf(seen)) return slice;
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
