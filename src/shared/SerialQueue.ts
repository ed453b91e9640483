/** Runs work with the same key one after another, and work with different keys side by side. */
export class SerialQueue {
  private readonly tails = new Map<string, Promise<void>>();

  /** A failure reaches only its own caller; the work behind it still runs. */
  run<Result>(key: string, work: () => Result | Promise<Result>): Promise<Result> {
    const result = (this.tails.get(key) ?? Promise.resolve()).then(work);
    const forget = () => {
      if (this.tails.get(key) === tail) this.tails.delete(key);
    };
    const tail = result.then(forget, forget);
    this.tails.set(key, tail);
    return result;
  }
}
