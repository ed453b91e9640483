const [START, END] = ["<think>", "</think>"];

/**
 * Some models write their thoughts into the answer, between marks at its start. A mark may come in pieces. Where the
 * server has written the first mark itself, only the second one tells what the text before it was.
 */
export class MarkedThoughts {
  /** "thought": what follows may still begin with empty lines. */
  #state: "unknown" | "thinking" | "unmarked" | "thought" | "answering" = "unknown";
  #held = "";
  /** Where the text so far has ended, by its backticks. */
  #isInCode = false;

  /** `endsThoughts`: all the text before was thought, too. */
  split(piece: string): { thought: string; text: string; endsThoughts?: boolean } {
    this.#held += piece;
    if (this.#state === "unknown") {
      const start = this.#held.trimStart();
      if (start.length < START.length && START.startsWith(start)) return { thought: "", text: "" };
      this.#state = start.startsWith(START) ? "thinking" : "unmarked";
      if (this.#state === "thinking") this.#held = start.slice(START.length);
    }
    if (this.#state === "thought") this.#held = this.#held.trimStart();
    if (this.#state === "thought" && this.#held) this.#state = "answering";
    // A text that tells of both marks.
    if (this.#state === "unmarked" && this.#held.includes(START)) this.#state = "answering";
    if (this.#state === "thought" || this.#state === "answering") return { thought: "", text: this.rest() };

    const end = this.#endOfThoughts();
    if (end >= 0) {
      const thought = this.#held.slice(0, end);
      const text = this.#held.slice(end + END.length).trimStart();
      const endsThoughts = this.#state === "unmarked";
      this.#held = "";
      this.#state = text ? "answering" : "thought";
      return { thought, text, endsThoughts };
    }
    let heldLength = END.length - 1;
    while (!this.#held.endsWith(END.slice(0, heldLength))) heldLength -= 1;
    const known = this.#held.slice(0, this.#held.length - heldLength);
    this.#isInCode = isInCodeAfter(known, this.#isInCode);
    this.#held = this.#held.slice(known.length);
    return this.#state === "thinking" ? { thought: known, text: "" } : { thought: "", text: known };
  }

  /** An answer that only speaks of the mark has it in code. */
  #endOfThoughts(): number {
    let end = this.#held.indexOf(END);
    while (end >= 0 && this.#state === "unmarked" && isInCodeAfter(this.#held.slice(0, end), this.#isInCode)) {
      end = this.#held.indexOf(END, end + 1);
    }
    return end;
  }

  /** What was held back and is the answer's. */
  rest(): string {
    const text = this.#state === "thinking" ? "" : this.#held;
    this.#held = "";
    return text;
  }
}

export const isInCodeAfter = (text: string, wasInCode = false) => (text.split("`").length % 2 === 0) !== wasInCode;
