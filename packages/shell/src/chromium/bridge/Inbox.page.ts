/**
 * Hands the main process's messages to the page, each in a task of its own: what one message sets off through
 * promises, like the code that awaits an answer, runs before the next message is seen.
 */
export class Inbox {
  #queued = 0;
  #isPaused = false;

  constructor(private readonly deliver: (line: string) => void) {}

  add(lines: string[]): void {
    // The first is in a task of its own already.
    const first = this.#isPaused || this.#queued > 0 ? undefined : lines.shift();
    for (const line of lines) {
      this.#queued++;
      void scheduler.postTask(() => {
        this.#queued--;
        this.#handOver(line);
      });
    }
    if (first !== undefined) this.#handOver(first);
  }

  /** The main process's calls also run while a script is paused; a message must not cut into the paused handler. */
  holdDuring<T>(pause: () => T): T {
    this.#isPaused = true;
    const result = pause();
    this.#isPaused = false;
    return result;
  }

  #handOver(line: string): void {
    try {
      this.deliver(line);
    } catch (error) {
      // Thrown further, it would end in an answer that nobody reads.
      reportError(error);
    }
  }
}
