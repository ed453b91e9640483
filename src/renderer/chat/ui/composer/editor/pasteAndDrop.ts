import { Extension } from "@tiptap/core";
import { Fragment, type Mark, Slice } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import type { EditorProps } from "@tiptap/pm/view";
import { isEqual } from "es-toolkit";
import { givesNoOrders } from "../../givesNoOrders.ts";
import type { AttachmentList } from "../attachments/AttachmentList.ts";
import { HandedIn, isHandedIn } from "./HandedIn.ts";
import { paragraphsOf } from "./sentences.ts";

type DomHandlers = NonNullable<EditorProps["handleDOMEvents"]>;

/** Files become attachments. A read-only editor swallows them. */
export function fileHandlers(attachments: AttachmentList): DomHandlers {
  const consumeIf = (isTaken: boolean, event: Event) => {
    if (isTaken) event.preventDefault();
    return isTaken;
  };
  return {
    dragover: (_view, event) => consumeIf(Boolean(event.dataTransfer?.types.includes("Files")), event),
    drop(view, event) {
      const files = [...(event.dataTransfer?.files ?? [])];
      return consumeIf(
        files.length > 0 && (!view.editable || attachments.addFiles(files).length < files.length),
        event,
      );
    },
    paste(view, event) {
      const clipboard = event.clipboardData;
      if (!clipboard?.files.length) return false;
      return consumeIf(!view.editable || attachments.paste(clipboard), event);
    },
  };
}

/** The editor's own way drops the empty lines. */
export const parsePastedText: EditorProps["clipboardTextParser"] = (text, _position, _isPlain, view) =>
  new Slice(paragraphsOf([text], view.state.schema), 1, 1);

/** From a composer of this window, where each letter keeps its mark. What the clipboard says of itself counts for nothing. */
let lastCopied: string[] = [];

const noteCopied: EditorProps["transformCopied"] = (slice) => {
  lastCopied = wordsOf(slice);
  return slice;
};

const markPasted: EditorProps["transformPasted"] = (slice, { state }) => {
  const text = slice.content.textBetween(0, slice.content.size, "\n", "\n");
  if (givesNoOrders(text) || isEqual(wordsOf(slice), lastCopied)) return slice;
  return new Slice(withMark(slice.content, state.schema.mark(HandedIn.name)), slice.openStart, slice.openEnd);
};

export const PastedMark = Extension.create({
  name: "pastedMark",
  addProseMirrorPlugins: () => [new Plugin({ props: { transformCopied: noteCopied, transformPasted: markPasted } })],
});

/** Each with whether it was handed in. */
function wordsOf({ content }: Slice): string[] {
  const words: string[] = [];
  content.descendants((node) => {
    if (node.isText) words.push(`${isHandedIn(node)} ${node.text}`);
  });
  return words;
}

function withMark({ content }: Fragment, mark: Mark): Fragment {
  return Fragment.from(
    content.map((node) =>
      node.isText ? node.mark(mark.addToSet(node.marks)) : node.copy(withMark(node.content, mark)),
    ),
  );
}
