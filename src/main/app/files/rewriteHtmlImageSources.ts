import { FILE_PREVIEW_ORIGIN, toFilePreviewQueryUrl } from "@korvane/protocol";
import { type DefaultTreeAdapterTypes, parse } from "parse5";
import { filePathOfUrl } from "./filePathOfUrl.ts";

/**
 * Points the images that a preview frame couldn't load as they stand at the preview origin.
 * Only those `src` attributes change, by their offsets; every other character stays.
 */
export function rewriteHtmlImageSources(html: string, loadable: (address: string) => string): string {
  const replacements = new Map<number, { end: number; text: string }>();
  const nodes: DefaultTreeAdapterTypes.Node[] = [parse(html, { sourceCodeLocationInfo: true })];
  for (const node of nodes) {
    if (!("childNodes" in node)) continue;
    for (const child of ("content" in node ? node.content : node).childNodes) nodes.push(child);
    if (!("tagName" in node) || node.tagName !== "img") continue;

    const place = node.sourceCodeLocation?.attrs?.src;
    const address = previewAddressOf(node.attrs.find(({ name }) => name === "src")?.value.trim() ?? "");
    if (!place || !address) continue;
    const url = loadable(address).replaceAll("&", "&amp;").replaceAll('"', "%22");
    replacements.set(place.startOffset, { end: place.endOffset, text: `src="${url}"` });
  }

  let rewritten = "";
  let copied = 0;
  for (const [start, { end, text }] of [...replacements].sort(([a], [b]) => a - b)) {
    rewritten += html.slice(copied, start) + text;
    copied = end;
  }
  return rewritten + html.slice(copied);
}

/** Relative sources and those that begin with "/" resolve by themselves. A file on another machine is left alone. */
function previewAddressOf(source: string): string | undefined {
  if (source.startsWith(FILE_PREVIEW_ORIGIN)) return source;
  if (/^[a-z]:[\\/]/i.test(source)) return toFilePreviewQueryUrl(source);
  const url = URL.canParse(source) ? new URL(source) : undefined;
  const path = url?.protocol === "file:" && !url.host ? filePathOfUrl(url) : undefined;
  return path ? toFilePreviewQueryUrl(path) : undefined;
}
