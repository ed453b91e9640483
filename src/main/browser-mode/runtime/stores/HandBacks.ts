import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";

/** With the closing of the browsers, this stays within the deadline of a quit. */
const PATIENCE_MS = 4000;

/** The calls that give a store's cookies and session back to the service. A close begins them and doesn't wait. */
export class HandBacks {
  private readonly underWay = new Map<Promise<unknown>, string>();

  /** The service's client has logged a failure, and nobody could do more about it. */
  add(storeId: string, call: Promise<unknown>): void {
    const settled: Promise<unknown> = call.catch(() => {}).then(() => this.underWay.delete(settled));
    this.underWay.set(settled, storeId);
  }

  /** Waits a few seconds at most for those of one store, or of all, and for any that they lead to. */
  async settle(storeId?: string): Promise<void> {
    const open = () => [...this.underWay].flatMap(([call, id]) => (id === (storeId ?? id) ? [call] : []));
    await raceWithTimeout(async () => {
      while (open().length > 0) await Promise.all(open());
    }, PATIENCE_MS);
  }
}
