export interface WrappedText {
  /** Where each row begins. It runs to the next, with its line end. */
  sourceOffsets: number[];
  /** Only the first row of a line has one. */
  lineNumbers: (number | undefined)[];
}

/** What must stay together to be read right, such as "$104.70". Chinese may be cut anywhere. */
const WORD_AT_END = /[!-\u2dff]*$/;

/** Cuts each line into rows of `rowLength` UTF-16 units, but never inside a surrogate pair, a CR LF or a word that fits. */
export function wrapText(content: string, rowLength: number): WrappedText {
  const wrapped: WrappedText = { sourceOffsets: [], lineNumbers: [] };
  for (let lineStart = 0, line = 1; lineStart < content.length; line++) {
    const lineEnd = content.indexOf("\n", lineStart) + 1 || content.length;
    let start = lineStart;
    while (start < lineEnd) {
      wrapped.sourceOffsets.push(start);
      wrapped.lineNumbers.push(start === lineStart ? line : undefined);
      let end = start + rowLength;
      if (isLowSurrogate(content.charCodeAt(end))) end++;
      // A line end takes no room, and alone in a row it would look like an empty line.
      if (end >= lineEnd || content[end] === "\n" || content.startsWith("\r\n", end)) break;
      const wordStart = start + content.slice(start, end + 1).search(WORD_AT_END);
      start = wordStart > start ? Math.min(wordStart, end) : end;
    }
    lineStart = lineEnd;
  }
  return wrapped;
}

function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff;
}
