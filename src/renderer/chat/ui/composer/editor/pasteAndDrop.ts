import { Slice } from "@tiptap/pm/model";
import type { EditorProps, EditorView } from "@tiptap/pm/view";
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
      if (!clipboard) return false;
      if (clipboard.files.length > 0 && (!view.editable || attachments.paste(clipboard))) return consumeIf(true, event);
      return consumeIf(view.editable && pasteTableAsText(view, clipboard), event);
    },
  };
}

/** The editor's own way drops the empty lines. */
export const parsePastedText: EditorProps["clipboardTextParser"] = (text, _position, _isPlain, view) =>
  new Slice(paragraphsOf([text], view.state.schema), 1, 1);

/** The editor knows no tables, and would run the cells of a row together. Their plain text has tabs between them. */
function pasteTableAsText(view: EditorView, clipboard: DataTransfer): boolean {
  const text = clipboard.getData("text/plain");
  return text !== "" && /<table[\s>]/i.test(clipboard.getData("text/html")) && view.pasteText(text);
}
