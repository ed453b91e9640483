/** Of a text file, as its bytes tell. */
export type TextEncoding = "utf-8" | "utf-16le" | "utf-16be" | "gbk" | "windows-1252";

/** More than any text needs to show its encoding, once it goes beyond plain ASCII. */
const SAMPLE_BYTES = 64 * 1024;

/**
 * Spreadsheet programs write GBK where the system is Chinese and the Western code page elsewhere; advertising reports
 * often come as UTF-16. A damaged byte or two doesn't make a UTF-8 file any of these.
 */
export function encodingOf(bytes: Uint8Array): TextEncoding {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le";
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return "utf-16be";
  const start = bytes.findIndex((byte) => byte > 0x7f);
  if (start < 0) return "utf-8";
  // With the letter before, which tells an accent.
  const sample = bytes.subarray(Math.max(0, start - 1), start + SAMPLE_BYTES);
  const text = new TextDecoder().decode(sample, { stream: true });
  const unreadable = countOf(text, /\uFFFD/g);
  if (unreadable === 0 || countOf(text, /[^\0-\x7F\uFFFD]/g) > unreadable) return "utf-8";
  return isMostlyPairs(sample) ? "gbk" : "windows-1252";
}

/** Without the byte-order mark. */
export function decodeText(bytes: Uint8Array): string {
  return decodeAs(encodingOf(bytes), bytes);
}

/** As a stream: in one go, Node.js 20 takes the Western code page for Latin-1, which has no "€". */
export function decodeAs(
  encoding: string,
  bytes: Uint8Array,
  options?: { fatal?: boolean; ignoreBOM?: boolean },
): string {
  const decoder = new TextDecoder(encoding, options);
  return decoder.decode(bytes, { stream: true }) + decoder.decode();
}

/**
 * Chinese characters are two high bytes each, and their words longer runs. An accented letter stands alone, or beside
 * another within a word, as in "Größe" and "Descrição".
 */
function isMostlyPairs(bytes: Uint8Array): boolean {
  const text = new TextDecoder("windows-1252").decode(bytes);
  const accents = /(?<![^\0-\x7F])(?:[^\0-\x7F]|(?<=[a-z])[^\0-\x7F]{2}(?=[a-z]))(?![^\0-\x7F])/gi;
  return countOf(text, /[^\0-\x7F]+/g) > 2 * countOf(text, accents);
}

function countOf(text: string, characters: RegExp): number {
  return text.match(characters)?.length ?? 0;
}
