const BLOCK =
  "address, article, blockquote, dd, div, dl, dt, h1, h2, h3, h4, h5, h6, li, ol, p, pre, section, table, tr, ul";

/**
 * What was copied, with a tab between the cells of a row. Browsers write a cell that holds a block, as those of most shops
 * do, on a line of its own, and leave out an empty one: nobody could tell a price from a refund any more.
 */
export function textWithCells(text: string, html: string): string {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  if (text.split("\t").length > body.querySelectorAll(":is(td, th) + :is(td, th)").length) return text;

  for (const unread of body.querySelectorAll("script, select, style, template")) unread.remove();
  const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) texts.currentNode.nodeValue = texts.currentNode.nodeValue?.replace(/\s+/g, " ") ?? "";
  for (const lineEnd of body.querySelectorAll("br")) lineEnd.replaceWith("\n");
  for (const block of body.querySelectorAll(BLOCK)) {
    block.before("\n");
    block.after("\n");
  }
  // The inner ones first, since a cell can hold a table.
  for (const row of [...body.querySelectorAll("tr")].reverse())
    row.textContent = Array.from(row.cells, linesOf).join("\t");
  return linesOf(body);
}

const linesOf = ({ textContent }: Element) => textContent.replace(/ *\n[ \n]*/g, "\n").replace(/^[ \n]+|[ \n]+$/g, "");
