import { Editor } from "@tiptap/core";
import { timeTyping } from "../../ui-kit/timeTyping.fixture.ts";
import { planExtensions } from "./planExtensions.ts";

const ROUNDS = 7;

/** The benchmark's part in the window: milliseconds a letter, in the plan's tab and in a bare editor in its place. */
export default async function timePlanTyping(fieldSelector: string) {
  const field = document.querySelector(fieldSelector) as HTMLElement & { editor: Editor };
  const bare = new Editor({
    element: field.parentElement,
    extensions: planExtensions(),
    content: field.editor.getJSON(),
    editorProps: { attributes: { class: "plan-editor" } },
  });
  const rounds: { tabMs: number; bareMs: number }[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    rounds.push({ tabMs: await timeTyping(field, bare.view.dom), bareMs: await timeTyping(bare.view.dom, field) });
  }
  return rounds;
}
