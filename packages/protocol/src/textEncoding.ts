/** Of a text file, as `TextDecoder` names it. */
export type TextEncoding = string;

/** More than any text needs to show its encoding, once it goes beyond plain ASCII. */
const SAMPLE_BYTES = 64 * 1024;

/**
 * Spreadsheet programs write the encoding of the system's language, and advertising reports often come as UTF-16. A
 * damaged byte or two doesn't make a UTF-8 file any of these.
 */
export function encodingOf(bytes: Uint8Array): TextEncoding {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le";
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return "utf-16be";
  const unmarked = bytes.includes(0) && UTF_16.find((encoding) => isWrittenIn(encoding, bytes));
  if (unmarked) return unmarked;
  const start = bytes.findIndex((byte) => byte > 0x7f);
  if (start < 0) return "utf-8";
  // With the letter before, which tells an accent.
  const sample = bytes.subarray(Math.max(0, start - 1), start + SAMPLE_BYTES);
  const text = new TextDecoder().decode(sample, { stream: true });
  const unreadable = countOf(text, /\uFFFD/g);
  if (unreadable === 0 || countOf(text, /[^\0-\x7F\uFFFD]/g) > unreadable) return "utf-8";
  return encodingNamedIn(bytes) ?? olderEncodingOf(sample);
}

const UTF_16 = ["utf-16le", "utf-16be"];

/** Without a mark: line ends and plain letters have a zero beside them, and nothing else is a control character. */
function isWrittenIn(encoding: TextEncoding, bytes: Uint8Array): boolean {
  const text = new TextDecoder(encoding).decode(bytes.subarray(0, SAMPLE_BYTES), { stream: true });
  return /[\r\n]/.test(text) && /[ -~]/.test(text) && !/[^\P{Cc}\t\r\n]|[\uFFFD-\uFFFF]/u.test(text);
}

/** Those that the bytes alone don't tell, as a web page or XML says it. Plain letters are themselves in each. */
function encodingNamedIn(bytes: Uint8Array): TextEncoding | undefined {
  const start = charactersOf(bytes.subarray(0, 1024));
  const [, name] = /^\s*<.*?\b(?:charset|encoding)\s*=\s*["']?([\w-]+)/is.exec(start) ?? [];
  try {
    const { encoding } = new TextDecoder(name);
    return /^(?:windows-(?!125[12])|iso-8859|koi8|euc)/.test(encoding) ? encoding : undefined;
  } catch {
    // Nobody knows it.
    return undefined;
  }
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

/** Of bytes as characters: letters beyond ASCII with the plain ones beside them, and a character of East Asia. */
const WORD = /[a-z]?[\x80-\xFF]+[a-z]?/gi;
const SIGN = /[\x81-\xFE][\x40-\xFE]|[\x80-\xFF]/g;

/**
 * What everyday texts consist of in each encoding. An accent stands alone, or beside another within a word, as in
 * "Größe" and "Descrição"; Russian words are all beyond ASCII. The others keep their common characters together.
 */
const EVERYDAY: [encoding: TextEncoding, unit: RegExp, everyday: RegExp][] = [
  ["windows-1252", WORD, /^(?:[a-z]?[\x80\x84-\xFF][a-z]?|[a-z][\x84-\xFF]{2}[a-z])$/i],
  ["gb18030", SIGN, /^[\xA1-\xA9\xB0-\xF7][\xA1-\xFE]$/],
  ["shift_jis", SIGN, /^[\x81-\x83\x88-\x97]./],
  ["big5", SIGN, /^[\xA1\xA4-\xC6][\x40-\x7E\xA1-\xFE]$/],
  ["windows-1251", WORD, /^[\xA8\xC0-\xDF]?[\xB3\xB8\xBF\xE0-\xFF]+$|^[\xA8\xC0-\xDF]{2,}$/],
];

/** The one in which most of the text is everyday. */
function olderEncodingOf(bytes: Uint8Array): TextEncoding {
  const text = charactersOf(bytes);
  const shares = EVERYDAY.map(([encoding, unit, everyday]) => {
    const units = text.match(unit) ?? [];
    return { encoding, share: units.filter((it) => everyday.test(it)).length / units.length };
  });
  return shares.reduce((best, it) => (it.share > best.share ? it : best)).encoding;
}

const charactersOf = (bytes: Uint8Array) => Array.from(bytes, (byte) => String.fromCharCode(byte)).join("");

function countOf(text: string, characters: RegExp): number {
  return text.match(characters)?.length ?? 0;
}
