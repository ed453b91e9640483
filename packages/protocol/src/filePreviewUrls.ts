export const FILE_PREVIEW_ORIGIN = "file-preview://local";

/** The address of any preview except an HTML page. */
export function toFilePreviewQueryUrl(path: string): string {
  return `${FILE_PREVIEW_ORIGIN}?path=${encodeURIComponent(path)}`;
}

/** The address of an HTML page: its relative links resolve to the files beside it. */
export function toFilePreviewPathUrl(path: string): string {
  const segments = path.split(/[\\/]/).map((segment) => encodeURIComponent(segment).replaceAll("%3A", ":"));
  const encoded = segments.join("/");
  return `${FILE_PREVIEW_ORIGIN}${encoded.startsWith("/") ? "" : "/"}${encoded}`;
}

/** The address of a still image of a video. */
export function toVideoThumbnailUrl(path: string): string {
  return `${toFilePreviewQueryUrl(path)}&thumbnail=video`;
}
