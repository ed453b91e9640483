/** More differences than this are no edit of the same text, and would take long to find. */
const MOST_DIFFERENCES = 4000;

/**
 * Gives `original` the changes that lead from `before` to `after`. The original says the same as `before` in other
 * letters, and `rewrite` may put what is added in other letters, too.
 */
export function carryOver(original: string, { before, after }: { before: string; after: string }) {
  // The end counts as a letter that all of them share.
  const inAfter = [...matchLetters(before, after), after.length];
  const inOriginal = [...matchLines(before, original), original.length];

  return (rewrite: (added: string) => string): string => {
    let carried = "";
    let copied = 0;
    let read = 0;
    for (const [index, kept] of inAfter.entries()) {
      const place = inOriginal[index] ?? -1;
      if (kept > read) {
        // An addition stands behind the letter that it followed, or else in front of the next one.
        const isBehindNothing = (inOriginal[index - 1] ?? 0) < 0;
        if (isBehindNothing && place >= 0) {
          carried += original.slice(copied, place);
          copied = place;
        }
        carried += rewrite(after.slice(read, kept));
      }
      if (kept >= 0) read = kept + 1;
      if (place >= 0) {
        carried += original.slice(copied, kept >= 0 ? place + 1 : place);
        copied = place + 1;
      }
    }
    return carried;
  };
}

/** As `matchLetters`, but quick for a long list in which the two texts differ at each line. */
function matchLines(one: string, other: string): Int32Array {
  const linesOf = (text: string) => [...text.matchAll(/(?:^|\n)[^\n]*\S[^\n]*/g)];
  const [lines, otherLines] = [linesOf(one), linesOf(other)];
  if (lines.length !== otherLines.length) return matchLetters(one, other);
  const places = new Int32Array(one.length).fill(-1);
  for (const [number, { 0: line, index }] of lines.entries()) {
    const { 0: otherLine = "", index: otherIndex = 0 } = otherLines[number] ?? {};
    for (const [letter, place] of matchLetters(line, otherLine).entries())
      if (place >= 0) places[index + letter] = otherIndex + place;
  }
  return places;
}

/** For each letter of one text its place in the other, or -1, by the shortest way from one to the other. */
function matchLetters(one: string, other: string): Int32Array {
  const places = new Int32Array(one.length).fill(-1);
  let start = 0;
  while (start < one.length && one[start] === other[start]) places[start] = start++;
  let end = one.length;
  let otherEnd = other.length;
  while (end > start && otherEnd > start && one[end - 1] === other[otherEnd - 1]) places[--end] = --otherEnd;

  const [length, otherLength] = [end - start, otherEnd - start];
  /** How far into `one` each way has come after as many differences as the round's number. */
  const rounds: Int32Array[] = [];
  for (let differences = 0; differences <= MOST_DIFFERENCES; differences++) {
    const round = new Int32Array(differences + 1);
    rounds.push(round);
    for (let way = 0; way <= differences; way++) {
      let at = comeFrom(rounds, differences, way).at;
      let otherAt = at + differences - 2 * way;
      while (at < length && otherAt < otherLength && one[start + at] === other[start + otherAt]) {
        at++;
        otherAt++;
      }
      round[way] = at;
      if (at >= length && otherAt >= otherLength) {
        markMatches(rounds, way, (index, difference) => {
          places[start + index] = start + index + difference;
        });
        return places;
      }
    }
  }
  return places;
}

function comeFrom(rounds: Int32Array[], differences: number, way: number): { at: number; way: number } {
  const before = rounds[differences - 1];
  if (!before) return { at: 0, way };
  const skipped = way > 0 ? (before[way - 1] ?? 0) + 1 : -1;
  const added = way < differences ? (before[way] ?? 0) : -1;
  return added >= skipped ? { at: added, way } : { at: skipped, way: way - 1 };
}

function markMatches(rounds: Int32Array[], lastWay: number, mark: (index: number, difference: number) => void): void {
  let way = lastWay;
  for (let differences = rounds.length - 1; differences >= 0; differences--) {
    const from = comeFrom(rounds, differences, way);
    const reached = rounds[differences]?.[way] ?? 0;
    for (let index = from.at; index < reached; index++) mark(index, differences - 2 * way);
    way = from.way;
  }
}
