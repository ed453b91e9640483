export interface TextPiece {
  text: string;
  /** By the person. Otherwise another page or the agent has put it into the message. */
  isTyped: boolean;
}

/** Each of the texts in pieces. `handedIn` has what nobody typed there, in the order in which it stands. */
export function typedPieces(texts: readonly string[], handedIn: readonly string[]): TextPiece[][] {
  let found = 0;
  const pieces = texts.map((text): TextPiece[] => {
    const own: TextPiece[] = [];
    let rest = text;
    for (let next = handedIn[found]; next && rest.includes(next); next = handedIn[++found]) {
      const start = rest.indexOf(next);
      own.push({ text: rest.slice(0, start), isTyped: true }, { text: next, isTyped: false });
      rest = rest.slice(start + next.length);
    }
    return [...own, { text: rest, isTyped: true }].filter((piece) => piece.text !== "");
  });
  // Otherwise nobody knows any more which letters are whose.
  return found === handedIn.length ? pieces : texts.map((text) => [{ text, isTyped: false }]);
}
