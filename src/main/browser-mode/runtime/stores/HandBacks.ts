import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";

/** With the closing of the browsers, this stays within the deadline of a quit. */
const PATIENCE_MS = 4000;
const RETRY_MS = 30_000;

interface HandBack {
  storeId: string;
  call(): Promise<unknown>;
  underWay?: Promise<void>;
}

/**
 * The calls that give a store's cookies and session back to the service. A close begins them and doesn't wait. Those that
 * fail are made again, until they succeed.
 */
export class HandBacks {
  private readonly open = new Set<HandBack>();
  private retry: NodeJS.Timeout | undefined;

  add(storeId: string, call: () => Promise<unknown>): void {
    const handBack = { storeId, call };
    this.open.add(handBack);
    this.begin(handBack);
  }

  /** Waits a few seconds at most for those of one store, or of all, and for any that they lead to. */
  async settle(storeId?: string): Promise<void> {
    const ofStore = () => [...this.open].filter((handBack) => handBack.storeId === (storeId ?? handBack.storeId));
    const underWay = () => ofStore().flatMap((handBack) => handBack.underWay ?? []);
    for (const handBack of ofStore()) this.begin(handBack);
    await raceWithTimeout(async () => {
      while (underWay().length > 0) await Promise.all(underWay());
    }, PATIENCE_MS);
  }

  private begin(handBack: HandBack): void {
    handBack.underWay ??= handBack
      .call()
      .then(
        () => void this.open.delete(handBack),
        () => this.retryLater(),
      )
      .finally(() => {
        handBack.underWay = undefined;
      });
  }

  /** The service's client has logged the failure. */
  private retryLater(): void {
    this.retry ??= setTimeout(() => {
      this.retry = undefined;
      for (const handBack of this.open) this.begin(handBack);
    }, RETRY_MS).unref();
  }
}
