import type { Surroundings } from "../../ground/surroundings/Surroundings.ts";

const LOOK_MS = 500;

interface Asker {
  readonly isAttended: boolean;
  readonly signal: AbortSignal;
}

/**
 * Some model services take only so many requests at once. A person whose question was refused while scheduled runs were
 * asking waits until those have their answers, and no such run asks again before the person has theirs.
 */
export class ModelQueue {
  readonly #people = new Set<Asker>();
  #scheduled = 0;

  constructor(private readonly pause: Surroundings["pause"]) {}

  /** Runs one request of a run when it is its turn. */
  async *ask<Chunk>(run: Asker, request: () => AsyncIterable<Chunk>): AsyncIterable<Chunk> {
    if (run.isAttended) return yield* request();
    await this.#until(run, () => this.#people.size === 0);
    this.#scheduled += 1;
    try {
      yield* request();
    } finally {
      this.#scheduled -= 1;
    }
  }

  /** Whether scheduled runs are what keeps the service from a person's question. */
  isTakenFor(run: Asker): boolean {
    return run.isAttended && this.#scheduled > 0;
  }

  async waitFor(run: Asker): Promise<void> {
    this.#people.add(run);
    await this.#until(run, () => this.#scheduled === 0);
  }

  /** The run has its answer, or has given up. */
  leave(run: Asker): void {
    this.#people.delete(run);
  }

  async #until({ signal }: Asker, isFree: () => boolean): Promise<void> {
    while (!isFree()) await this.pause(LOOK_MS, signal);
  }
}
