import { cellsByRow } from "#shared/cellsByRow.page.ts";

const isShown = (element: Element) => element.getClientRects().length > 0;
const lettersOf = (text: string) => text.replace(/\s+/g, "");

/**
 * What a reader sees. Most shops put a block into each cell, and the browser writes such a cell on a line of its own, an
 * empty one as nothing but a tab. So that a refund isn't taken for a price, a tab stands between the cells of a row.
 */
export function textOfPage(): string {
  if (!document.body) return "";
  // biome-ignore lint/performance/useDomNodeTextContent: only the text that a user sees is wanted
  const textOf = (element?: Element) => (element as HTMLElement | undefined)?.innerText.replace(/^\n+|\n+$/g, "") ?? "";
  const text = `\n${textOf(document.body)}\n`;
  const pieces: string[] = [];
  let end = 0;
  for (const [row, shown] of cellsByRow(document.body, isShown)) {
    if (shown.length === 0 || row.querySelector("table")) continue;
    const written = textOf(row);
    const cells = shown.map(textOf).join("\t");
    // A row can hold more than its cells.
    if (!written.trim() || lettersOf(written) !== lettersOf(cells)) continue;
    const start = text.indexOf(`\n${written}\n`, end) + 1;
    if (start === 0) continue;
    pieces.push(text.slice(end, start), cells);
    end = start + written.length;
  }
  return (pieces.join("") + text.slice(end)).slice(1, -1);
}
