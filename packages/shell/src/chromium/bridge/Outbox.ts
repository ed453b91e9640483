import { LINE_END, sendInPieces } from "./pieces.ts";

/**
 * The messages for one document. Each call into a page costs Chromium a compiled script, so a burst travels as one
 * text: the first message of a turn of the event loop goes at once, the others together when the turn ends.
 */
export class Outbox {
  #lines: string[] = [];
  #send: ((piece: string) => void) | undefined;
  #isGathering = false;

  /** Until the document is there, its messages wait. */
  open(send: (piece: string) => void): void {
    this.#send = send;
    this.#flush();
  }

  add(line: string): void {
    this.#lines.push(line);
    if (this.#isGathering) return;
    this.#isGathering = true;
    this.#flush();
    setImmediate(() => {
      this.#isGathering = false;
      this.#flush();
    });
  }

  #flush(): void {
    if (this.#send && this.#lines.length > 0) sendInPieces(this.#lines.splice(0).join(LINE_END), this.#send);
  }
}
