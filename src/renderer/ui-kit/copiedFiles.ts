/**
 * The files that were copied as such. A spreadsheet, too, puts a picture of the cells beside their text, but that one isn't
 * on disk.
 */
export function copiedFiles(clipboard: DataTransfer | null, isOnDisk: (file: File) => boolean): File[] {
  const files = [...(clipboard?.files ?? [])];
  return clipboard?.getData("text/plain") ? files.filter(isOnDisk) : files;
}
