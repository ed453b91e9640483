const isShown = (element: Element) => element.getClientRects().length > 0;

/**
 * What a reader sees. Most shops put a block into each cell, and the browser writes such a cell on a line of its own, an
 * empty one as nothing but a tab. So that a refund isn't taken for a price, a tab stands between the cells of a row.
 */
export function textOfPage(): string {
  // biome-ignore lint/performance/useDomNodeTextContent: only the text that a user sees is wanted
  const textOf = (element: HTMLElement) => element.innerText.replace(/^\n+|\n+$/g, "");
  const text = document.body ? textOf(document.body) : "";
  const pieces: string[] = [];
  let end = 0;
  for (const row of document.querySelectorAll("tr")) {
    if (!isShown(row) || row.querySelector("table")) continue;
    const written = textOf(row);
    const start = written.includes("\t") && written.includes("\n") ? text.indexOf(written, end) : -1;
    if (start < 0) continue;
    pieces.push(text.slice(end, start), Array.from(row.cells).filter(isShown).map(textOf).join("\t"));
    end = start + written.length;
  }
  return pieces.join("") + text.slice(end);
}
