/**
 * The files that were copied as such. Programs put a picture of the text, too, beside that of cells, but that one isn't on
 * disk. The HTML tells the two apart: a copied picture has no text there. Its plain text is its address or name, but without
 * HTML it may as well be the cells.
 */
export function copiedFiles(clipboard: DataTransfer | null): File[] {
  const files = [...(clipboard?.files ?? [])];
  if (!clipboard || files.length === 0) return files;
  const html = clipboard.getData("text/html") || clipboard.getData("text/plain");
  const { body } = new DOMParser().parseFromString(html, "text/html");
  return body.textContent.trim() ? filesOnDisk(clipboard) : files;
}

/** The browser knows it. Asking the bridge for a path halts the page, and what is typed meanwhile is lost. */
export function filesOnDisk({ items }: DataTransfer): File[] {
  return [...items].flatMap((item) => (item.webkitGetAsEntry() && item.getAsFile()) ?? []);
}
