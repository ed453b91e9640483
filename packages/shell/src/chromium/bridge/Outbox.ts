import { LINE_END, sendInPieces } from "./pieces.ts";

/** Two, because a page's next request arrives just before it confirms the answer that led to it. */
const MOST_UNCONFIRMED = 2;

/** Resolves once the page has taken the piece, or never will. */
type SendPiece = (piece: string) => Promise<unknown>;

/**
 * The messages for one document. Each call into a page costs Chromium a compiled script, so a burst travels as one
 * text: the first message of a turn of the event loop goes at once, the others together when the turn ends. While the
 * page is behind, they wait for it, so a fast stream makes the texts longer instead of their queue.
 */
export class Outbox {
  #lines: string[] = [];
  #send: SendPiece | undefined;
  #isGathering = false;
  #unconfirmed = 0;

  /** Until the document is there, its messages wait. */
  open(send: SendPiece): void {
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
    const send = this.#send;
    if (!send || this.#lines.length === 0 || this.#unconfirmed >= MOST_UNCONFIRMED) return;
    const pieces: Promise<unknown>[] = [];
    sendInPieces(this.#lines.splice(0).join(LINE_END), (piece) => pieces.push(send(piece)));
    this.#unconfirmed++;
    void Promise.all(pieces).then(() => {
      this.#unconfirmed--;
      this.#flush();
    });
  }
}
