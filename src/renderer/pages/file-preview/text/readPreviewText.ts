/** The file's first MiB. */
export function readPreviewText(path: string) {
  return window.filePreviewAPI.readText(path);
}
