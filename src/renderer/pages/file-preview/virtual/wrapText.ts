export interface WrappedText {
  /** Where each row begins. It runs to the next, with its line end. */
  sourceOffsets: number[];
  /** Only the first row of a line has one. */
  lineNumbers: (number | undefined)[];
}

/** Cuts each line into rows of `rowLength` UTF-16 units, but never inside a surrogate pair or a CR LF. */
export function wrapText(content: string, rowLength: number): WrappedText {
  const wrapped: WrappedText = { sourceOffsets: [], lineNumbers: [] };
  for (let lineStart = 0, line = 1; lineStart < content.length; line++) {
    const lineEnd = content.indexOf("\n", lineStart) + 1 || content.length;
    let start = lineStart;
    while (start < lineEnd) {
      wrapped.sourceOffsets.push(start);
      wrapped.lineNumbers.push(start === lineStart ? line : undefined);
      start += rowLength;
      if (isLowSurrogate(content.charCodeAt(start))) start++;
      // A line end takes no room, and alone in a row it would look like an empty line.
      if (content[start] === "\n" || content.startsWith("\r\n", start)) break;
    }
    lineStart = lineEnd;
  }
  return wrapped;
}

function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff;
}
