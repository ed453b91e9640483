import { AsyncLocalStorage } from "node:async_hooks";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { ReleaseDrafts } from "./draftSaveRequester.ts";

export interface DraftSavePolicy {
  /** Freezes and stores the drafts. */
  acquire(): Promise<ReleaseDrafts>;
  /** What happens after a failed save. */
  choose(failure: unknown): DraftSaveChoice | Promise<DraftSaveChoice>;
}

export type DraftSaveChoice = "continue" | "cancel" | "retry";

interface Retention {
  keepFrozenOnSuccess?: boolean;
  /** Gets the release when the drafts stay frozen. */
  onRetainedRelease?: (release: ReleaseDrafts) => void;
}

export interface DraftSaveOptions extends Partial<DraftSavePolicy>, Retention {
  /** Overtakes queued operations and interrupts a save, but never work that has begun. */
  priority?: boolean;
  /** Refuses every later operation that lacks `allowWhenHalted`. */
  haltAfterSuccess?: boolean;
  allowWhenHalted?: boolean;
}

/**
 * The drafts are released when it ends; it may do that earlier, once it no longer matters what they say. The signal is
 * aborted as soon as another operation waits behind this one: long work that can be done again gives way to it.
 */
export type ProtectedWork<Result> = (releaseDrafts: ReleaseDrafts, isAwaited: AbortSignal) => Result | Promise<Result>;

export type WorkInTurn<Result> = (releaseDrafts: ReleaseDrafts) => Result | Promise<Result>;

/** Runs work that replaces the session, the profile or the process: one at a time, each after the drafts were saved. */
export type DraftSaveProtection = <Result>(work: ProtectedWork<Result>, options?: DraftSaveOptions) => Promise<Result>;

/** A priority operation took over while this one waited for its save. */
export class DraftSaveInterrupted extends Error {
  override readonly name = "DraftSaveInterrupted";
  readonly code = "DRAFT_SAVE_INTERRUPTED";
}

/** For work that ends early because another operation waits. */
class GaveWay extends Error {
  override readonly name = "GaveWay";
  readonly code = "GAVE_WAY";
}

export function createDraftSaveProtection(defaults: DraftSavePolicy): DraftSaveProtection {
  const operations = new ProtectedOperations(defaults);
  return (work, options = {}) => operations.protect(work, options);
}

class ProtectedOperations {
  private readonly queue = new SerialQueue();
  private readonly surroundingWork = new AsyncLocalStorage<{ running: boolean }>();
  private halted = false;
  private priorityLock: Promise<void> | undefined;
  private current: { interrupt(): void; finished: Promise<unknown> } | undefined;
  /** Those that run or wait. */
  private readonly turns = new Set<AbortController>();

  constructor(private readonly defaults: DraftSavePolicy) {}

  async protect<Result>(work: ProtectedWork<Result>, options: DraftSaveOptions): Promise<Result> {
    const turn = new AbortController();
    if (this.surroundingWork.getStore()?.running) return work(() => {}, turn.signal);
    for (const earlier of this.turns) earlier.abort(new GaveWay("Another operation came in between"));
    this.turns.add(turn);
    const ownWork: WorkInTurn<Result> = (releaseDrafts) => work(releaseDrafts, turn.signal);
    try {
      if (options.priority) return await this.runWithPriority(ownWork, options);
      return await this.queue.run("normal", () => this.runInTurn(ownWork, options));
    } finally {
      this.turns.delete(turn);
    }
  }

  private async runInTurn<Result>(work: WorkInTurn<Result>, options: DraftSaveOptions): Promise<Result> {
    for (;;) {
      while (this.priorityLock) await this.priorityLock;
      try {
        return await this.runOperation(work, options);
      } catch (error) {
        if (!(error instanceof DraftSaveInterrupted)) throw error;
      }
    }
  }

  private async runWithPriority<Result>(work: WorkInTurn<Result>, options: DraftSaveOptions): Promise<Result> {
    while (this.priorityLock) await this.priorityLock;
    const unlock = this.takePriorityLock();
    const { onRetainedRelease } = options;
    let retained = false;
    const retainLock = (release: ReleaseDrafts) => {
      retained = onRetainedRelease !== undefined;
      onRetainedRelease?.(() => {
        release();
        unlock();
      });
    };
    try {
      this.current?.interrupt();
      await this.current?.finished;
      return await this.runOperation(work, { ...options, onRetainedRelease: retainLock });
    } finally {
      if (!retained) unlock();
    }
  }

  private takePriorityLock(): () => void {
    let wake = () => {};
    const lock = new Promise<void>((resolve) => {
      wake = resolve;
    });
    this.priorityLock = lock;
    return () => {
      if (this.priorityLock === lock) this.priorityLock = undefined;
      wake();
    };
  }

  private async runOperation<Result>(work: WorkInTurn<Result>, options: DraftSaveOptions): Promise<Result> {
    if (this.halted && !options.allowWhenHalted) {
      throw Object.assign(new Error("Data import is pending restart"), { code: "IMPORT_PENDING_RESTART" });
    }
    const { acquire = this.defaults.acquire, choose = this.defaults.choose } = options;
    const interruption = new AbortController();
    const operation = runWithDraftSave({
      ...options,
      acquire: () => acquireUnlessInterrupted(acquire, interruption.signal),
      choose,
      work: (releaseDrafts) => this.runMarked(() => work(releaseDrafts)),
    })
      .then((result) => {
        if (options.haltAfterSuccess) this.halted = true;
        return result;
      })
      .finally(() => {
        this.current = undefined;
      });
    this.current = { interrupt: () => interruption.abort(), finished: Promise.allSettled([operation]) };
    return operation;
  }

  /** Timers and processes started by the work inherit its context for good, so the mark ends with the work. */
  private async runMarked<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    const mark = { running: true };
    try {
      return await this.surroundingWork.run(mark, work);
    } finally {
      mark.running = false;
    }
  }
}

/** Runs one operation behind one save. */
export async function runWithDraftSave<Result>(
  operation: DraftSavePolicy & Retention & { work: WorkInTurn<Result> },
): Promise<Result> {
  const release = await saveDrafts(operation);
  let result: Result;
  try {
    result = await operation.work(release);
  } catch (error) {
    release();
    throw error;
  }
  if (operation.keepFrozenOnSuccess) operation.onRetainedRelease?.(release);
  else release();
  return result;
}

async function saveDrafts({ acquire, choose }: DraftSavePolicy): Promise<ReleaseDrafts> {
  for (;;) {
    try {
      return await acquire();
    } catch (cause) {
      if (cause instanceof DraftSaveInterrupted) throw cause;
      const choice = await choose(cause);
      if (choice === "continue") return () => {};
      if (choice === "cancel") {
        throw Object.assign(new Error("Draft save cancelled", { cause }), { code: "DRAFT_SAVE_CANCELLED" });
      }
    }
  }
}

function acquireUnlessInterrupted(acquire: DraftSavePolicy["acquire"], signal: AbortSignal): Promise<ReleaseDrafts> {
  return new Promise((resolve, reject) => {
    const abandon = () => reject(new DraftSaveInterrupted("Draft save interrupted"));
    if (signal.aborted) return abandon();
    signal.addEventListener("abort", abandon);
    acquire().then((release) => (signal.aborted ? release() : resolve(release)), reject);
  });
}
