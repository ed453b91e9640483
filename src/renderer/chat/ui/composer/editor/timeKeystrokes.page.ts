import { Editor } from "@tiptap/core";
import { timeTyping } from "../../../../ui-kit/timeTyping.fixture.ts";
import { plainParagraphs } from "./plainParagraphs.ts";

const ROUNDS = 9;

/** The benchmark's part in the window: milliseconds a letter, in the composer's field and in a bare editor in its place. */
export default async function timeKeystrokes(fieldSelector: string, lines: string[]) {
  const field = document.querySelector(fieldSelector) as HTMLElement & { editor: Editor };
  const content = {
    type: "doc",
    content: lines.map((text) => ({ type: "paragraph", content: [{ type: "text", text }] })),
  };
  field.editor.commands.setContent(content);
  const bare = new Editor({ element: field.parentElement, extensions: [plainParagraphs()], content });
  const rounds: { composerMs: number; bareMs: number }[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    rounds.push({ composerMs: await timeTyping(field, bare.view.dom), bareMs: await timeTyping(bare.view.dom, field) });
  }
  return rounds;
}
