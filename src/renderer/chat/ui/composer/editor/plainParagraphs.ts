import { StarterKit } from "@tiptap/starter-kit";

/** Paragraphs, line breaks and undo: what is sent is plain text, so there are no formats to lose. */
export const plainParagraphs = () =>
  StarterKit.configure({
    blockquote: false,
    bold: false,
    bulletList: false,
    code: false,
    codeBlock: false,
    dropcursor: false,
    gapcursor: false,
    heading: false,
    horizontalRule: false,
    italic: false,
    link: false,
    listItem: false,
    listKeymap: false,
    orderedList: false,
    strike: false,
    trailingNode: false,
  });
