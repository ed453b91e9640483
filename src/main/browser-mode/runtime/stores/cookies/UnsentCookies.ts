import { openRecord, strictRecord, z } from "@korvane/protocol";
import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";

/** Names a cookie and its value, neither of which can be read from it. */
const CookieMark = strictRecord({
  place: z.string(),
  value: z.string(),
  /** In seconds since 1970. Nothing for one that ends with its browser. */
  expires: z.number().optional(),
});
export type CookieMark = z.infer<typeof CookieMark>;

/** What a store's browser has changed, as long as the service doesn't know of it. Another version may write more into it. */
export const UnsentChanges = openRecord({
  /** Of the browser, or of the one whose changes it went on with. */
  id: z.string(),
  /** Higher than that of any browser whose changes were waiting when this one began. */
  number: z.number().default(0),
  companyId: z.string(),
  storeId: z.string(),
  envId: z.string(),
  storeName: z.string(),
  /** What the service had when the browser began, or what the person has chosen this one over. */
  was: z.array(CookieMark),
  /** The browser's latest cookies. */
  is: z.array(CookieMark),
  /** When the person may have signed in there. Without it the site has renewed what was there, as it does all day. */
  signedInAt: z.number().optional(),
  /** The service's cookies that the browser never had, and so can't have taken away. */
  refused: z.array(CookieMark),
});

export interface UnsentCookies extends z.infer<typeof UnsentChanges> {
  /** All that the browser had last. Missing while the keyring is closed. */
  cookies?: Cookie[];
  /** They are on the disk, and can be read once the keyring opens. */
  isSealed?: boolean;
}

/** Whose cookies they are. */
export type CookieOwner = Pick<UnsentCookies, "companyId" | "storeId" | "envId">;

/** Where they wait, also across runs. None of its calls fails. */
export interface UnsentCookieStore {
  list(): Promise<UnsentCookies[]>;
  /** In place of those with the same id. */
  keep(unsent: UnsentCookies): Promise<void>;
  remove(unsent: Pick<UnsentCookies, "id">): Promise<void>;
}
