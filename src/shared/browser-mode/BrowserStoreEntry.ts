/** A store that is assigned to the user, with the environment that a launch would take. */
export interface BrowserStoreEntry {
  storeId: string;
  envId: string | null;
  storeName: string;
  /** This and the next two may be empty. */
  platform: string;
  site: string;
  location: string;
  /** The address that the store is seen from. */
  ip: string | null;
  maskedAccount: string | null;
  launchable: boolean;
  boundIpExpiresAt: string | null;
  activeSessionCount: number;
  concurrencyLimit: number | null;
}
