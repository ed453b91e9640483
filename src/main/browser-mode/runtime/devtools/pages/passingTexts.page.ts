import type { PageReading } from "./readPage.page.ts";

const MAX_LENGTH = 500;
const KEY = Symbol.for("korvane.passing");

interface Passing {
  /** Where any text stood at the agent's last look. */
  seen: ReadonlySet<string>;
  /** What has come elsewhere since, by place. */
  come: Map<string, string>;
}

/** Pages tell for a few seconds why they haven't saved something, and the agent may think for longer before it looks. */
export function notePassing({ texts }: PageReading): void {
  const passing: Passing | undefined = Reflect.get(document, KEY);
  for (const [place, text] of passing ? texts : []) {
    // Neither what a field holds nor what isn't read.
    if (!place.includes("@") && !passing?.seen.has(place)) passing?.come.set(place, text);
  }
}

/** What has come and gone since the last look, which ends with this one. */
export function takePassed({ texts }: PageReading): string {
  const passing: Passing | undefined = Reflect.get(document, KEY);
  const [places, words] = [new Set(texts.map(([place]) => place)), new Set(texts.map(([, text]) => text))];
  const passed = [...(passing?.come ?? [])].flatMap(([place, text]) =>
    places.has(place) || words.has(text) ? [] : text,
  );
  Reflect.set(document, KEY, { seen: places, come: new Map() } satisfies Passing);
  // A message tells how it ended, after all that a long dialog has said.
  return passed.join(" ").slice(-MAX_LENGTH);
}
