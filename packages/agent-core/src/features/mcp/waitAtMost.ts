import { setTimeout } from "node:timers/promises";

/** Resolves when the work has or the time is over, and rejects when the signal aborts. The work itself goes on. */
export async function waitAtMost(work: Promise<unknown> | undefined, limitMs: number, signal: AbortSignal) {
  const over = new AbortController();
  const end = () => over.abort(signal.reason);
  signal.throwIfAborted();
  signal.addEventListener("abort", end);
  try {
    await Promise.race([work, setTimeout(limitMs, undefined, { signal: over.signal })]);
    signal.throwIfAborted();
  } finally {
    signal.removeEventListener("abort", end);
    over.abort();
  }
}
