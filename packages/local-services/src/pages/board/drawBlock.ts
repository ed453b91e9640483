/*
 * Draws parsed blocks as HTML, and reads the inline marks within them. drawText and plainText
 * share spansOf, so the page and the plain text agree on what is a mark. The text of a code block
 * goes past that step, so its asterisks and underscores stay.
 */
import { html, type Markup } from "../page.ts";
import type { Block } from "./parseBoard.ts";

/** Code, bold and italic spans. An underscore inside a word is none. */
const SPAN = /(`[^`]+`|\*\*[^*]+\*\*|(?<!\w)_[^_]+_(?!\w))/;

export function drawBlock(block: Block): Markup {
  switch (block.type) {
    case "text":
      return html`<p>${drawText(block.text)}</p>`;
    case "code":
      return html`<pre>${block.text}</pre>`;
    case "list": {
      const items = block.items.map(({ text, number }) =>
        // Its own number: a rank stays right behind a blank line, or behind details.
        number ? html`<li value="${number}">${drawText(text)}</li>` : html`<li>${drawText(text)}</li>`,
      );
      // One list may mix ranks and bullets, so it is a ul throughout, and inner items come out
      // flat.
      return html`<ul>${items}</ul>`;
    }
    case "table": {
      // A column without an entry, as in a row longer than the rule line, goes left.
      const side = (column: number) => (block.alignsRight[column] ? "right" : "left");
      const head = block.head.map((cell, column) => html`<th class="${side(column)}">${drawText(cell)}</th>`);
      const rows = block.rows.map(
        (row) => html`<tr>${row.map((cell, column) => html`<td class="${side(column)}">${drawText(cell)}</td>`)}</tr>`,
      );
      return html`<table><tr>${head}</tr>${rows}</table>`;
    }
  }
}

export function drawText(text: string): Markup[] {
  return spansOf(text).map(({ mark, inner }) => {
    if (mark === "`") return html`<code>${inner}</code>`;
    if (mark === "**") return html`<b>${inner}</b>`;
    return mark === "_" ? html`<i>${inner}</i>` : html`${inner}`;
  });
}

export function plainText(text: string): string {
  return spansOf(text)
    .map(({ inner }) => inner)
    .join("");
}

function spansOf(text: string): { mark: string; inner: string }[] {
  // Splitting by a pattern with a group keeps the matches at the odd places: "a **b** c" gives "a
  // ", "**b**", " c". The inside isn't split again, so a mark within a mark stays text.
  return text.split(SPAN).map((piece, index) => {
    const mark = index % 2 === 0 ? "" : piece.slice(0, piece.startsWith("*") ? 2 : 1);
    return { mark, inner: piece.slice(mark.length, piece.length - mark.length) };
  });
}
