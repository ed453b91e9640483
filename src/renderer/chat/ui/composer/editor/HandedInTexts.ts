/** Long enough to be found again after an edit around it. */
const PIECE = /[^\s"'<>,，。；、]{12,}/g;

/**
 * The texts that other pages, or the agent, have put into a composer. Nobody typed them, so the agent may not take them for
 * the user's word. They are kept for as long as the composer, since Undo can bring each of them back.
 */
export class HandedInTexts {
  readonly #all = new Set<string>();

  add(texts: readonly string[]): void {
    for (const text of texts) if (text.trim()) this.#all.add(text);
  }

  /** Those of which the text still holds a part. */
  leftIn(text: string): string[] {
    return [...this.#all].filter((each) => (each.match(PIECE) ?? [each.trim()]).some((piece) => text.includes(piece)));
  }
}
