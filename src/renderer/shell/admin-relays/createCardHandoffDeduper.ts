/*
 * Runs the handover once for each source, registration id and request id, and gives repeats the
 * promise of the first run, even while that is pending. The entries lie in one map per source,
 * held weakly so that they go when the source does. `clearSource` forgets them, after which the
 * same ids run anew.
 */
import type { BiHandoffFailure } from "@korvane/protocol";

export interface HandoffOutcome {
  ok: boolean;
  code?: BiHandoffFailure;
}

interface Handoff {
  registrationId: string;
  requestId: string;
  biDashboard: object;
}

interface Entry {
  signature: string;
  isSettled: boolean;
  outcome: Promise<HandoffOutcome>;
}

const INVALID_CARD: HandoffOutcome = { ok: false, code: "invalid_card" };

/** A board repeats its handoff until it is answered; the card must reach the composer once. */
export function createCardHandoffDeduper(maxEntriesPerSource = 200) {
  const entriesBySource = new WeakMap<object, Map<string, Entry>>();

  async function run(source: object, handoff: Handoff, handOver: () => Promise<HandoffOutcome>) {
    const entries = entriesBySource.get(source) ?? new Map<string, Entry>();
    entriesBySource.set(source, entries);
    const key = `${handoff.registrationId}:${handoff.requestId}`;
    const signature = JSON.stringify(handoff.biDashboard);
    const known = entries.get(key);
    // The same ids with a different card are no repeat, so they get neither a new run nor the
    // first outcome.
    if (known) return known.signature === signature ? known.outcome : INVALID_CARD;

    if (entries.size >= maxEntriesPerSource) {
      // A map keeps insertion order, so the oldest settled entry makes room. With 200 entries all
      // pending the new handoff is refused, because dropping a pending one would let its repeat
      // run a second time.
      const [settledKey] = [...entries].find(([, entry]) => entry.isSettled) ?? [];
      if (settledKey === undefined) return { ok: false, code: "unavailable" } satisfies HandoffOutcome;
      entries.delete(settledKey);
    }
    // Nothing is awaited between the lookup and `entries.set`, so a repeat can't slip in between.
    // A rejection is stored as an invalid card, and repeats get that too.
    const entry = { signature, isSettled: false, outcome: handOver().catch(() => INVALID_CARD) };
    entries.set(key, entry);
    const outcome = await entry.outcome;
    entry.isSettled = true;
    return outcome;
  }

  return { run, clearSource: (source: object) => void entriesBySource.delete(source) };
}
