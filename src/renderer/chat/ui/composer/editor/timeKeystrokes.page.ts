import { Editor } from "@tiptap/core";
import { plainParagraphs } from "./plainParagraphs.ts";

const ROUNDS = 9;
const KEYSTROKES = 100;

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
    rounds.push({ composerMs: await typeInto(field, bare.view.dom), bareMs: await typeInto(bare.view.dom, field) });
  }
  return rounds;
}

/** A letter lasts until whatever it set off has run, and the page is laid out. */
async function typeInto(field: HTMLElement, other: HTMLElement): Promise<number> {
  const { port1, port2 } = new MessageChannel();
  const nextTask = () =>
    new Promise((resolve) => {
      port1.onmessage = resolve;
      port2.postMessage(null);
    });
  other.hidden = true;
  field.hidden = false;
  field.focus();
  getSelection()?.collapse(field.lastElementChild, 1);
  await new Promise((resolve) => setTimeout(resolve, 400));
  const lengthBefore = field.textContent.length;
  const start = performance.now();
  for (let count = 0; count < KEYSTROKES; count++) {
    document.execCommand("insertText", false, count % 6 === 5 ? " " : "e");
    await nextTask();
    field.getBoundingClientRect();
  }
  const elapsed = performance.now() - start;
  if (field.textContent.length !== lengthBefore + KEYSTROKES) throw new Error("The letters didn't reach the field");
  return elapsed / KEYSTROKES;
}
