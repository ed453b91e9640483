/**
 * What was copied, with a tab between the cells of a row. Browsers write a cell that holds a block, as those of most shops
 * do, on a line of its own, and leave out an empty one: nobody could tell a price from a refund any more. The HTML only
 * tells where the cells are: what was typed into fields isn't in it. If it says anything else, the text stays as it is.
 */
export function textWithCells(text: string, html: string): string {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  if (text.split("\t").length > body.querySelectorAll(":is(td, th) + :is(td, th)").length) return text;

  for (const unread of body.querySelectorAll("script, style, template, title")) unread.remove();
  for (const image of body.querySelectorAll("img")) image.replaceWith(image.alt);
  for (const select of body.querySelectorAll("select")) select.replaceWith(select.selectedOptions[0]?.text ?? "");
  for (const input of body.querySelectorAll("input:not([type=checkbox], [type=radio])"))
    input.replaceWith(input.getAttribute("value") || input.getAttribute("placeholder") || "");
  const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) texts.currentNode.nodeValue = texts.currentNode.nodeValue?.replace(/\s+/g, "") ?? "";
  // The inner ones first, since a cell can hold a table.
  for (const row of [...body.querySelectorAll("tr")].reverse()) {
    const cells = Array.from(row.cells, ({ textContent }) => textContent.replace(/^\n+|\n+$/g, ""));
    row.textContent = `\n${cells.join("\t")}\n`;
  }
  const letters = body.textContent.replace(/^\n+|\n+$/g, "").replace(/\n+/g, "\n");
  if (letters.replace(/[\t\n]/g, "") !== text.replace(/\s+/g, "")) return text;

  let end = 0;
  return letters.replace(/[^\t\n]+/g, ({ length }) => {
    const start = end;
    for (let left = length; left > 0; end++) if (/\S/.test(text.charAt(end))) left--;
    return text.slice(start, end).trimStart();
  });
}
