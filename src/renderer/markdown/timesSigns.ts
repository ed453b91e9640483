/*
 * Keeps a "*" as plain text where it multiplies, as in "10*20". The star has to be consumed before
 * the character after it is known; if the two neighbours don't fit, `isNone` gives it back to
 * emphasis.
 */
import { TIMES_SIGN } from "@korvane/protocol";

/** Of a character; negative where a line ends. */
type Code = number | null;
type State = (code: Code) => unknown;

interface Effects {
  enter(type: "data"): void;
  consume(code: Code): void;
  exit(type: "data"): void;
}

const STAR = 42;

export function timesSigns(this: { data(): { micromarkExtensions?: unknown[] } }): void {
  const data = this.data();
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), { text: { [STAR]: { tokenize } } }];
}

function tokenize(this: { previous: Code }, effects: Effects, isOne: State, isNone: State): State {
  const before = this.previous;
  return (star) => {
    effects.enter("data");
    effects.consume(star);
    effects.exit("data");
    return (after: Code) => (multiplies(before, after) ? isOne : isNone)(after);
  };
}

function multiplies(before: Code, after: Code): boolean {
  // The end of the text and of a line count as a blank.
  const [left, right] = [before, after].map((code) => (code && code > 0 ? String.fromCharCode(code) : " "));
  return `${left}*${right}`.search(TIMES_SIGN) > 0;
}
