/*
 * Reads a skill's files through the preview bridge on `window` and works out how a file is named
 * and previewed. Both reading hooks build their query key from the path, so components that ask
 * for the same path share one cached result. The checks further down work on the path's text alone
 * and never open the file.
 */
import { useQuery } from "@tanstack/react-query";
import { fileExtensionOf, fileNameFromPath } from "../../../files/fileNames.ts";
import { lookupFileType } from "../../../files/lookupFileType.ts";
import { MARKDOWN_FILE_EXTENSIONS } from "../../../files/textFileExtensions.ts";
import { showSkillError } from "../service/skillActions.ts";
import { skillQueryKeys } from "../service/skillQueryKeys.ts";

/** A local file that can't be read is no better at the second try. */
const FILE_QUERY = { staleTime: 5 * 60_000, retry: false };

/**
 * The keys have no dot. Being a Map, it finds nothing for an extension such as "constructor",
 * where a plain object would return an inherited member.
 */
const TYPE_LABELS = new Map(
  Object.entries({
    ts: "TypeScript",
    tsx: "TypeScript React",
    js: "JavaScript",
    jsx: "JavaScript React",
    json: "JSON",
    jsonc: "JSONC",
    yml: "YAML",
    yaml: "YAML",
    toml: "TOML",
    xml: "XML",
    html: "HTML",
    css: "CSS",
    scss: "SCSS",
    sql: "SQL",
    sh: "Shell Script",
    bash: "Bash Script",
    zsh: "Zsh Script",
    py: "Python",
    go: "Go",
    rs: "Rust",
    java: "Java",
    txt: "Plain text",
    csv: "CSV",
    pdf: "PDF",
    png: "PNG image",
    jpg: "JPEG image",
    jpeg: "JPEG image",
    webp: "WebP image",
    gif: "GIF image",
    svg: "SVG image",
  }),
);

export function useSkillFileStat(path: string) {
  const queryFn = () => window.filePreviewAPI.stat(path);
  return useQuery({ ...FILE_QUERY, queryKey: skillQueryKeys.fileStat(path), queryFn });
}

export function useSkillFileText(path: string) {
  const queryFn = () => window.filePreviewAPI.readText(path);
  return useQuery({ ...FILE_QUERY, queryKey: skillQueryKeys.fileText(path), queryFn });
}

/**
 * A failure is shown to the user here, so callers have no promise to wait for.
 */
export function showInFolder(path: string): void {
  window.desktopAPI.shell.showItemInFolder(path).catch(showSkillError);
}

/**
 * Trimmed first, so that a space after the name doesn't end up in the extension. A missing
 * extension becomes "".
 */
export const extensionOfPath = (path: string) => fileExtensionOf(fileNameFromPath(path).trim()) ?? "";
export const isMarkdownFile = (path: string) => MARKDOWN_FILE_EXTENSIONS.has(extensionOfPath(path));

export function isPreviewedAsText(path: string): boolean {
  return isMarkdownFile(path) || extensionOfPath(path) === "txt" || lookupFileType(path).group === "code";
}

/** "PDF (.pdf)". Undefined when neither says anything. */
export function skillFileTypeLabel(extension: string, mimeType = ""): string | undefined {
  // With no entry in the map, "heic" and "image/heic" give "Image (.heic)", and "abc" without a
  // MIME type gives ".abc file".
  const label = TYPE_LABELS.get(extension) ?? (mimeType.startsWith("image/") ? "Image" : mimeType);
  if (!extension) return label || undefined;
  return label ? `${label} (.${extension})` : `.${extension} file`;
}
