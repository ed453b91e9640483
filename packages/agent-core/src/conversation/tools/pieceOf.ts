/** A note stands where the text is cut, with what is left and `howToGoOn`. */
export function pieceOf(
  text: string,
  { offset = 0, length }: { offset?: number; length: number },
  howToGoOn = (nextOffset: number) => `Read on with offset ${nextOffset}.`,
): string {
  const end = offset + length;
  const left = text.length - end;
  if (left <= 0) return text.slice(offset);
  return `${text.slice(offset, end)}\n[… ${left} more characters. ${howToGoOn(end)}]`;
}
