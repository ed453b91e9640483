import { isUtf8 } from "node:buffer";
import { FILE_PREVIEW_ORIGIN, toFilePreviewQueryUrl } from "@korvane/protocol";
import { type DefaultTreeAdapterTypes, parseFragment } from "parse5";
import { filePathOfUrl } from "./filePathOfUrl.ts";

const OPENING = /<(?:!--|[a-z])/gi;
/** A quote counts only behind "=". No two parts match the same text, so an unfinished tag is given up soon. */
const TAG = /<([a-z][^\s/>]*)(?=[\s/>])[^>=]*(?:=\s*(?:"[^"]*"|'[^']*'|[^\s"'>][^\s>]*(?=[\s>])|(?=>))[^>=]*)*>/iy;
const HOLDS_TEXT = /^(?:script|style|textarea|title|noscript|iframe|noembed|noframes|xmp)$/i;
/** No two parts match the same white space, of which a page may have any length. */
const LOCAL_IMAGE = /src\s*=\s*(?:["']\s*)?(?:file(?:-preview)?:|[a-z]:[\\/])/i;
const LONGEST_END = "</textarea>".length;

/**
 * Points the images that a preview frame couldn't load as they stand at the preview origin. Only those `src` attributes
 * change; every other byte stays. A page can be of any size, so it passes through in pieces and is never held whole.
 */
export function rewriteHtmlImageSources(
  loadable: (address: string) => string,
): TransformStream<Uint8Array, Uint8Array> {
  /** Not passed on yet. As Latin-1 each byte is a character, which no cut can spoil. */
  let text = "";
  /** The next tag or comment, or the end of the comment or script that `text` begins in. */
  let sought = OPENING;
  /** A tag with a picture in it can be large. It is looked at again only when there is twice as much. */
  let enoughText = 0;

  function takeWhatIsRead(): string {
    let taken = "";
    let takenTo = 0;
    let at = 0;
    for (;;) {
      sought.lastIndex = at;
      const found = sought.exec(text);
      if (!found) {
        // Its beginning may be there already.
        at = Math.max(at, text.length - LONGEST_END);
        break;
      }
      at = found.index;
      if (found[0] === "<!--" || sought !== OPENING) {
        sought = sought === OPENING ? /-->/g : OPENING;
        at += found[0].length;
        continue;
      }
      TAG.lastIndex = at;
      const [tag, name = ""] = TAG.exec(text) ?? [];
      if (!tag) break;
      if (LOCAL_IMAGE.test(tag) && name.toLowerCase() === "img") {
        taken += text.slice(takenTo, at) + rewriteImage(tag, loadable);
        takenTo = at + tag.length;
      }
      // In a drawing these may be empty elements.
      if (HOLDS_TEXT.test(name) && !tag.endsWith("/>")) sought = new RegExp(`</${name}(?=[\\s/>])`, "gi");
      at += tag.length;
    }
    taken += text.slice(takenTo, at);
    text = text.slice(at);
    return taken;
  }

  return new TransformStream({
    transform(piece, output) {
      text += Buffer.from(piece).toString("latin1");
      if (text.length < enoughText) return;
      output.enqueue(Buffer.from(takeWhatIsRead(), "latin1"));
      enoughText = 2 * text.length;
    },
    flush: (output) => output.enqueue(Buffer.from(takeWhatIsRead() + text, "latin1")),
  });
}

function rewriteImage(latin1: string, loadable: (address: string) => string): string {
  const tag = Buffer.from(latin1, "latin1").toString();
  const [image] = parseFragment(tag, { sourceCodeLocationInfo: true }).childNodes as DefaultTreeAdapterTypes.Element[];
  const place = image?.sourceCodeLocation?.attrs?.src;
  const address = previewAddressOf(image?.attrs.find(({ name }) => name === "src")?.value.trim() ?? "");
  if (!place || !address) return latin1;
  const url = loadable(address).replaceAll("&", "&amp;").replaceAll('"', "%22");
  return Buffer.from(`${tag.slice(0, place.startOffset)}src="${url}"${tag.slice(place.endOffset)}`).toString("latin1");
}

/** Whether a page is UTF-8 and may name a local image. Telling so takes far less time than the rewriting. */
export async function mayNameLocalImages(page: AsyncIterable<Uint8Array>): Promise<boolean> {
  let isFound = false;
  let unread = Buffer.alloc(0);
  let before = "";
  for await (const bytes of page) {
    const piece = Buffer.concat([unread, bytes]);
    // The last character may be cut.
    const end = piece.findLastIndex((byte) => byte < 0x80) + 1;
    if (!isUtf8(piece.subarray(0, end))) return false;
    unread = piece.subarray(end);
    const text = before + piece.toString("latin1", 0, end);
    isFound ||= LOCAL_IMAGE.test(text);
    before = text.slice(-100);
  }
  return isFound && isUtf8(unread);
}

/** Relative sources and those that begin with "/" resolve by themselves. A file on another machine is left alone. */
function previewAddressOf(source: string): string | undefined {
  if (source.startsWith(FILE_PREVIEW_ORIGIN)) return source;
  if (/^[a-z]:[\\/]/i.test(source)) return toFilePreviewQueryUrl(source);
  const url = URL.canParse(source) ? new URL(source) : undefined;
  const path = url?.protocol === "file:" && !url.host ? filePathOfUrl(url) : undefined;
  return path ? toFilePreviewQueryUrl(path) : undefined;
}
