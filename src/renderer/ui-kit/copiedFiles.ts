/**
 * The files that were copied as such. Programs put a picture of the text, too, beside that of cells, but that one isn't on
 * disk. The HTML tells the two apart: a copied picture has no text there. Its plain text is its address or name.
 */
export function copiedFiles(clipboard: DataTransfer | null, isOnDisk: (file: File) => boolean): File[] {
  const files = [...(clipboard?.files ?? [])];
  if (files.length === 0) return files;
  const { body } = new DOMParser().parseFromString(clipboard?.getData("text/html") ?? "", "text/html");
  return body.textContent.trim() ? files.filter(isOnDisk) : files;
}
