import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";

/** Whose cookies they are. */
export interface CookieOwner {
  companyId: string;
  storeId: string;
  envId: string;
}

/** What a store's browser had last, as long as the service may not have it. */
export interface CookieSnapshot extends CookieOwner {
  cookies: Cookie[];
  takenAt: number;
  /** The service's `updatedAt` of the cookies that the browser began with. */
  basedOn: string | null;
  /** The browser began without cookies that the service has. */
  isPartial: boolean;
}

/** Where snapshots wait, also across runs. None of its calls fails. */
export interface CookieSnapshots {
  list(): Promise<CookieSnapshot[]>;
  find(owner: CookieOwner): Promise<CookieSnapshot | undefined>;
  /** In place of the owner's last one. */
  keep(snapshot: CookieSnapshot): Promise<void>;
  remove(owner: CookieOwner): Promise<void>;
}
