export interface KnownStore {
  storeId: string;
  storeName: string;
}

/** The member's stores, as far as a call has had to ask for their list. People and models name a store as that shows it. */
export class KnownStores {
  #stores: KnownStore[] = [];

  learn(stores: KnownStore[]): void {
    this.#stores = stores;
  }

  /** Undefined for what isn't the id of a store, nor the name of just one. */
  idOf(named: string): string | undefined {
    const isNamed = ({ storeName }: KnownStore) => storeName.trim().toLowerCase() === named.trim().toLowerCase();
    const [first, second] = this.#stores.filter(isNamed);
    return this.#stores.find(({ storeId }) => storeId === named)?.storeId ?? (second ? undefined : first?.storeId);
  }

  get list(): string {
    return this.#stores.map(({ storeId, storeName }) => `${storeName} (${storeId})`).join(", ");
  }
}
