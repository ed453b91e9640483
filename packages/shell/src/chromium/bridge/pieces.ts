/** Chromium passes a long text three times as fast in pieces of this many characters. */
const PIECE_LENGTH = 64 * 1024;
/** Stands between messages that travel as one text. Being JSON, they hold none themselves. */
export const LINE_END = "\n";
const MORE = "+";
const LAST = ".";

/** Hands `send` the pieces of a text, each marked with whether more follow. */
export function sendInPieces(text: string, send: (piece: string) => void): void {
  let start = 0;
  while (text.length - start > PIECE_LENGTH) {
    let end = start + PIECE_LENGTH;
    // Half a surrogate pair would not survive the way.
    if (isHighSurrogate(text.charCodeAt(end - 1))) end--;
    send(MORE + text.slice(start, end));
    start = end;
  }
  send(LAST + text.slice(start));
}

/** Returns a function that takes pieces, and calls `onText` with each whole text. */
export function joinPieces(onText: (text: string) => void): (piece: string) => void {
  let unfinished = "";
  return (piece) => {
    const text = unfinished + piece.slice(1);
    const isLast = piece.startsWith(LAST);
    unfinished = isLast ? "" : text;
    if (isLast) onText(text);
  };
}

function isHighSurrogate(code: number): boolean {
  return code >= 0xd800 && code <= 0xdbff;
}
