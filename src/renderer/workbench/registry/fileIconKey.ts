/** In the order in which they are tried. */
const EXTENSIONS = {
  "file-image": "png jpg jpeg gif webp bmp svg",
  "file-pdf": "pdf",
  "file-table": "csv tsv xls xlsx ods",
  "file-presentation": "ppt pptx odp",
  "file-text": "txt doc docx odt",
  "file-code":
    "md ts tsx js jsx mjs cjs json jsonl py rb go rs java kt swift php c cc cpp cxx h hpp cs sh bash zsh fish yml yaml toml xml html css scss sql log",
};

export type FileIconKey = keyof typeof EXTENSIONS | "file-fallback";

export interface FileFacts {
  fileName: string;
  ext?: string;
  mimeType?: string;
  renderStrategy?: string;
}

export function fileIconKey({ fileName, ext, mimeType = "", renderStrategy }: FileFacts): FileIconKey {
  // A given `ext` wins even when it is empty. Otherwise the text after the last dot counts:
  // "a.tar.GZ" gives "gz".
  const extension = (ext ?? /\.([^.]*)$/.exec(fileName.trim())?.[1] ?? "").toLowerCase();
  const type = mimeType.toLowerCase();
  // Only these three keys can be reached by type; the others depend on the extension alone.
  const isByType: Partial<Record<FileIconKey, boolean>> = {
    "file-image": type.startsWith("image/"),
    "file-pdf": type === "application/pdf",
    "file-code": type.startsWith("text/") || renderStrategy === "text-viewer",
  };
  const keys = Object.keys(EXTENSIONS) as (keyof typeof EXTENSIONS)[];
  // The first key that fits by type or by extension wins, so a .csv sent as text/plain is a
  // "file-table" and not "file-code". An empty extension is in no list.
  return keys.find((key) => isByType[key] || EXTENSIONS[key].split(" ").includes(extension)) ?? "file-fallback";
}
