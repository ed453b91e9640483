/*
 * Describes a path for the preview: whether it exists, its type and size, which viewer shows it,
 * and whether it opens in a tab or outside the app. The check for programs comes first and
 * outranks the extension; then the table of known types decides, and only a file with an unlisted
 * extension has its bytes examined for text. The chosen strategy in turn settles the form of the
 * preview URL and, with the size, where the file opens.
 */
import type { Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { basename, resolve } from "node:path";
import { toFilePreviewPathUrl, toFilePreviewQueryUrl } from "@korvane/protocol";
import type { Platform } from "@korvane/shell";
import type { FilePreviewStat, OpenDisposition, RenderStrategy } from "#shared/files/filePreview.ts";
import { extensionOf, hasExecutableMagic } from "./programFiles.ts";
import { readFirstBytes } from "./readBytes.ts";
import { lastChangeOfParts } from "./webPageParts.ts";

/** Documents above this size go to the system's own application. */
const DOCUMENT_EXTERNAL_BYTES = 200 * 1024 * 1024;
/**
 * Only these strategies have a size limit. A CSV file falls under it too, as it shares the
 * spreadsheet viewer.
 */
const DOCUMENT_VIEWERS: RenderStrategy[] = ["pdf-viewer", "docx-viewer", "spreadsheet-viewer"];
const WINDOWS_EXECUTABLES = ["exe", "msi", "bat", "cmd", "ps1", "com"];
const ANY_BYTES = "application/octet-stream";

/**
 * Extensions are separated by spaces and in lower case, as `extensionOf` gives them. An
 * "unsupported" row still has a use: it settles the matter without reading the file.
 */
const KNOWN_TYPES: [extensions: string, strategy: RenderStrategy, mimeType: string][] = [
  ["png", "image-viewer", "image/png"],
  ["jpg jpeg", "image-viewer", "image/jpeg"],
  ["gif", "image-viewer", "image/gif"],
  ["webp", "image-viewer", "image/webp"],
  ["svg", "image-viewer", "image/svg+xml"],
  ["html htm", "html-viewer", "text/html"],
  ["md markdown", "markdown-viewer", "text/markdown"],
  ["pdf", "pdf-viewer", "application/pdf"],
  ["doc docx", "docx-viewer", ANY_BYTES],
  ["xls xlsx", "spreadsheet-viewer", ANY_BYTES],
  ["csv", "spreadsheet-viewer", "text/csv"],
  ["ppt pptx", "unsupported", ANY_BYTES],
  ["txt log json jsonc xml yml yaml toml ini env css scss less sql", "text-viewer", "text/plain"],
  ["ts tsx js jsx mjs cjs sh bash zsh fish py go rs java c cpp h", "text-viewer", "text/plain"],
];
const TYPE_BY_EXTENSION = new Map(
  KNOWN_TYPES.flatMap(([extensions, strategy, mimeType]) =>
    extensions.split(" ").map((extension) => [extension, { strategy, mimeType }] as const),
  ),
);

/** What a file is, and which viewer shows it. */
export async function statPreviewFile(path: string, platform: Platform): Promise<FilePreviewStat> {
  const resolvedPath = resolve(path);
  const fileName = basename(resolvedPath);
  // Any failure counts as not found, a folder that may not be entered included.
  const stats = await stat(resolvedPath).catch(() => null);
  if (!stats) return { status: "not-found", path: resolvedPath, fileName };

  const ext = extensionOf(fileName);
  // This must come before the viewer is chosen: a "run.py" that begins with "#!" is reported as
  // executable, although its extension has a text viewer.
  const isExecutable = await isExecutableItem(resolvedPath, stats, platform);
  const renderStrategy = isExecutable ? "executable" : await getPreviewViewerKind(resolvedPath, stats);
  return {
    status: "ready",
    resolvedPath,
    fileName,
    previewUrl: (renderStrategy === "html-viewer" ? toFilePreviewPathUrl : toFilePreviewQueryUrl)(resolvedPath),
    size: stats.size,
    modifiedAt: Math.max(stats.mtimeMs, await lastChangeOfParts(resolvedPath)),
    ext,
    mimeType: TYPE_BY_EXTENSION.get(ext)?.mimeType ?? ANY_BYTES,
    isExecutable,
    renderStrategy,
    openDisposition: getPreviewOpenMode(renderStrategy, stats.size),
  };
}

/**
 * The name decides first, for some endings on Windows and macOS. The content is read only for
 * regular files, so a pipe can't block here.
 */
async function isExecutableItem(path: string, stats: Stats, platform: Platform): Promise<boolean> {
  if (platform === "win32" && WINDOWS_EXECUTABLES.includes(extensionOf(path))) return true;
  if (platform === "darwin" && stats.isDirectory() && extensionOf(path) === "app") return true;
  // The execute bit says nothing: on most USB sticks every file has one.
  return stats.isFile() && hasExecutableMagic(path);
}

async function getPreviewViewerKind(path: string, stats: Stats): Promise<RenderStrategy> {
  // A folder opens in the file manager. Reading a pipe or a device could wait for ever.
  if (!stats.isFile()) return "unsupported";
  const known = TYPE_BY_EXTENSION.get(extensionOf(path));
  // The bytes are read only when the extension is unknown. A file that then passes as text gets
  // the text viewer, while its MIME type stays `ANY_BYTES`.
  return known?.strategy ?? ((await looksBinaryFile(path)) ? "unsupported" : "text-viewer");
}

async function looksBinaryFile(path: string): Promise<boolean> {
  const bytes = await readFirstBytes(path, 8192);
  // A third of the bytes of Chinese in UTF-8 lie between 128 and 159, which in other encodings are control codes.
  const lowestLetter = beginsAsUtf8(bytes) ? 128 : 160;
  // Besides printable ASCII, tab, line feed and carriage return count as text.
  const isText = (byte: number) =>
    byte >= lowestLetter || (byte >= 32 && byte <= 126) || byte === 9 || byte === 10 || byte === 13;
  // A single zero byte is enough for binary. Otherwise more than a fifth must be control codes: of
  // 8192 bytes, 1638 are still accepted and 1639 aren't. An empty file is text, as 0 isn't more
  // than 0.
  return bytes.includes(0) || bytes.filter((byte) => !isText(byte)).length > bytes.length / 5;
}

/** The last character may be cut. */
function beginsAsUtf8(bytes: Buffer): boolean {
  // The decoder puts U+FFFD in place of malformed bytes. As a stream it holds back an unfinished
  // character at the end instead of replacing it.
  return !new TextDecoder().decode(bytes, { stream: true }).includes("\uFFFD");
}

/**
 * A document of exactly 200 MiB still gets a tab. An executable gets one too, whatever its size.
 */
function getPreviewOpenMode(strategy: RenderStrategy, size: number): OpenDisposition {
  const tooLarge = DOCUMENT_VIEWERS.includes(strategy) && size > DOCUMENT_EXTERNAL_BYTES;
  return strategy === "unsupported" || tooLarge ? "external" : "tab";
}
