import type { ModelChunk } from "../../ground/model/TurnModel.ts";

type Piece = Extract<ModelChunk, { delta: string }>;

const SHARE_OF_TEXT = 0.01;
const LONGEST_WAIT_MS = 100;

/**
 * Joins a model's pieces of text. Each event repeats all the text before it, so a long answer in small pieces would
 * take megabytes. A piece waits until it is a hundredth of the text so far, or has waited too long.
 */
export class PieceJoiner {
  #held: { piece: Piece; timer: ReturnType<typeof setTimeout> } | undefined;
  #prose: { name: string; writtenLength: number } | undefined;

  /** What is held when `signal` aborts is dropped, like all that the model says after a stop. */
  constructor(
    private readonly write: (chunk: ModelChunk) => void,
    private readonly signal: AbortSignal,
  ) {}

  add(chunk: ModelChunk): void {
    const name = chunk.kind === "text" && chunk.final ? "answer" : chunk.kind;
    if (this.#prose?.name !== name) {
      this.flush();
      this.#prose = { name, writtenLength: 0 };
    }
    if (!("delta" in chunk)) {
      this.write(chunk);
      return;
    }
    const piece = { ...chunk, delta: (this.#held?.piece.delta ?? "") + chunk.delta };
    this.#held = { piece, timer: this.#held?.timer ?? setTimeout(() => this.flush(), LONGEST_WAIT_MS) };
    if (piece.delta.length >= this.#prose.writtenLength * SHARE_OF_TEXT) this.flush();
  }

  flush(): void {
    if (!this.#held) return;
    const { piece, timer } = this.#held;
    this.#held = undefined;
    clearTimeout(timer);
    if (this.#prose) this.#prose.writtenLength += piece.delta.length;
    if (!this.signal.aborted) this.write(piece);
  }
}
