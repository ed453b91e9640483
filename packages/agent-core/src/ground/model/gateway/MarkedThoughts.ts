const [START, END] = ["<think>", "</think>"];

/** Some models write their thoughts into the answer, between marks at its start. A mark may come in pieces. */
export class MarkedThoughts {
  #state: "unknown" | "thinking" | "answering" = "unknown";
  #held = "";

  split(piece: string): { thought: string; text: string } {
    this.#held += piece;
    if (this.#state === "unknown") {
      const start = this.#held.trimStart();
      if (start.length < START.length && START.startsWith(start)) return { thought: "", text: "" };
      this.#state = start.startsWith(START) ? "thinking" : "answering";
      if (this.#state === "thinking") this.#held = start.slice(START.length);
    }
    if (this.#state === "answering") return { thought: "", text: this.rest() };

    const end = this.#held.indexOf(END);
    if (end >= 0) {
      const thought = this.#held.slice(0, end);
      const text = this.#held.slice(end + END.length).trimStart();
      this.#held = "";
      // What follows may still begin with empty lines.
      this.#state = text ? "answering" : "unknown";
      return { thought, text };
    }
    let heldLength = END.length - 1;
    while (!this.#held.endsWith(END.slice(0, heldLength))) heldLength -= 1;
    const thought = this.#held.slice(0, this.#held.length - heldLength);
    this.#held = this.#held.slice(thought.length);
    return { thought, text: "" };
  }

  /** What was held back and is the answer's. */
  rest(): string {
    const text = this.#state === "thinking" ? "" : this.#held;
    this.#held = "";
    return text;
  }
}
