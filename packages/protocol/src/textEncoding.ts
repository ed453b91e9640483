/** Of a text file, as its bytes tell. */
export type TextEncoding = "utf-8" | "utf-16le" | "utf-16be" | "gbk" | "windows-1252";

/** Far more than any text needs to show its encoding. */
const SAMPLE_BYTES = 1024 * 1024;

/**
 * Spreadsheet programs write GBK where the system is Chinese and the Western code page elsewhere; advertising reports
 * often come as UTF-16. A damaged byte or two doesn't make a UTF-8 file any of these.
 */
export function encodingOf(bytes: Uint8Array): TextEncoding {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le";
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return "utf-16be";
  const sample = bytes.subarray(0, SAMPLE_BYTES);
  const text = new TextDecoder().decode(sample, { stream: true });
  const unreadable = countOf(text, /\uFFFD/g);
  if (unreadable === 0 || countOf(text, /[^\0-\x7F\uFFFD]/g) > unreadable) return "utf-8";
  return isMostlyPairs(sample) ? "gbk" : "windows-1252";
}

/** Without the byte-order mark. */
export function decodeText(bytes: Uint8Array): string {
  return new TextDecoder(encodingOf(bytes)).decode(bytes);
}

/** Chinese characters are two high bytes each, and words of them longer runs. An "é" mostly stands alone. */
function isMostlyPairs(bytes: Uint8Array): boolean {
  let alone = 0;
  let together = 0;
  let run = 0;
  for (let index = 0; index <= bytes.length; index++) {
    if ((bytes[index] ?? 0) > 0x7f) run++;
    else if (run > 0) {
      if (run === 1) alone++;
      else together++;
      run = 0;
    }
  }
  return together > alone;
}

function countOf(text: string, characters: RegExp): number {
  return text.match(characters)?.length ?? 0;
}
