/** Many come at once when a long list is worked through. A server that goes on like that leaves us time for nothing else. */
const AT_ONCE = 20_000;
const A_SECOND = 2_000;

/** Counts what a server sends of its own accord. */
export class FloodWatch {
  #pile = 0;
  #countedAt = 0;

  /** Whether there are too many by now. */
  count(now: number): boolean {
    const gone = ((now - this.#countedAt) / 1_000) * A_SECOND;
    this.#pile = Math.max(0, this.#pile - gone) + 1;
    this.#countedAt = now;
    return this.#pile > AT_ONCE;
  }
}
