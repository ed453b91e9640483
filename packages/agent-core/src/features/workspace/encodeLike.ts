import { decodeAs, encodingOf, type TextEncoding } from "@korvane/protocol";
import { memoize, range } from "es-toolkit";

const MARK = "\uFEFF";

/**
 * As the text that it replaces was written, with its byte-order mark. A character that is missing there makes it UTF-8: in
 * a table with a mark, by which spreadsheet programs know that.
 */
export function encodeLike(before: Uint8Array, text: string, path: string): Uint8Array {
  const encoding = encodingOf(before);
  const isMarked = new TextDecoder(encoding, { ignoreBOM: true }).decode(before.subarray(0, 3)).startsWith(MARK);
  const marked = text.startsWith(MARK) ? text : MARK + text;
  if (encoding === "utf-8") return Buffer.from(isMarked ? marked : text);
  if (encoding === "utf-16le") return Buffer.from(marked, "utf16le");
  if (encoding === "utf-16be") return Buffer.from(marked, "utf16le").swap16();
  const codes = codesOf(encoding);
  const bytes = Array.from(text, (character) => codes.get(character) ?? []);
  return bytes.every(({ length }) => length > 0)
    ? Uint8Array.from(bytes.flat())
    : Buffer.from(/\.(?:csv|tsv|txt)$/i.test(path) ? marked : text);
}

/** By their characters. Node.js reads these encodings, but doesn't write them. */
const codesOf = memoize((encoding: TextEncoding) => {
  const pairs = range(0x81, 0xff).flatMap((first) => range(0x40, 0xff).map((second) => [first, second]));
  const all = [...range(0x100).map((byte) => [byte]), ...pairs].map((code) => {
    return [decodeAs(encoding, Uint8Array.from(code)), code] as const;
  });
  // A few characters have a second code, which nobody writes.
  return new Map(all.filter(([text]) => text.length === 1 && text !== "\uFFFD").reverse());
});
