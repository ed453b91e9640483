import type { ClipboardEvent } from "react";
import { textWithCells } from "../textWithCells.ts";

/** Pastes a table with a tab between its cells, where the browser's own way would lose them. */
export function pasteCells(event: ClipboardEvent<HTMLTextAreaElement>): void {
  const { clipboardData: clipboard, currentTarget: field } = event;
  const text = clipboard.getData("text/plain").replace(/\r\n?/g, "\n");
  const written = textWithCells(text, clipboard.getData("text/html"));
  if (written === text) return;
  event.preventDefault();
  const markup = document.createElement("pre");
  markup.textContent = written;
  // The browser's own event doesn't say that this was pasted.
  const hush = (input: Event) => input.stopImmediatePropagation();
  field.addEventListener("input", hush);
  // Unlike a new value, undo takes this back. A text would be written line by line, which takes half a minute for 5,000.
  document.execCommand("insertHTML", false, markup.outerHTML);
  field.removeEventListener("input", hush);
  field.dispatchEvent(new InputEvent("input", { bubbles: true, inputType: "insertFromPaste", data: written }));
}
