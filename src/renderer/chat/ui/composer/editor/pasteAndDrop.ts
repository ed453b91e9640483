import { Extension } from "@tiptap/core";
import { Slice } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import type { EditorProps } from "@tiptap/pm/view";
import { givesNoOrders } from "../../givesNoOrders.ts";
import type { AttachmentList } from "../attachments/AttachmentList.ts";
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

/** What the user has copied of their own words in a composer of this window. The clipboard could lie about that. */
let lastCopied = "";

/** Notes each text that others may have written. */
export function notingPastes(composer: { isPasted: boolean }): Extension {
  const textOf = ({ content }: Slice) => content.textBetween(0, content.size, "\n", "\n");
  const transformCopied: EditorProps["transformCopied"] = (slice) => {
    lastCopied = composer.isPasted ? "" : textOf(slice);
    return slice;
  };
  const transformPasted: EditorProps["transformPasted"] = (slice) => {
    const text = textOf(slice);
    composer.isPasted ||= !givesNoOrders(text) && text !== lastCopied;
    return slice;
  };
  const plugin = new Plugin({ props: { transformCopied, transformPasted } });
  return Extension.create({ name: "notingPastes", addProseMirrorPlugins: () => [plugin] });
}
