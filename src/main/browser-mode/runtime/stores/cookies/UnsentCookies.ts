import { nonBlankText, strictRecord, z } from "@korvane/protocol";
import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";

/** Digests, so that neither a name nor a value can be read from a change. */
export const CookieChange = strictRecord({
  place: nonBlankText,
  /** The value that the service had when the browser began. */
  was: z.string().optional(),
  /** The browser's latest value. */
  is: z.string().optional(),
});
export type CookieChange = z.infer<typeof CookieChange>;

/** What a store's browser has changed, as long as the service doesn't know of it. */
export const UnsentChanges = strictRecord({
  companyId: z.string(),
  storeId: z.string(),
  envId: z.string(),
  storeName: z.string(),
  changes: z.array(CookieChange),
  /** Whether the person may have signed in there. */
  mayHaveSignedIn: z.boolean(),
});

export interface UnsentCookies extends z.infer<typeof UnsentChanges> {
  /** All that the browser had last. Missing while the keyring is closed. */
  cookies?: Cookie[];
}

/** Whose cookies they are. */
export type CookieOwner = Pick<UnsentCookies, "companyId" | "storeId" | "envId">;

/** Where they wait, also across runs. None of its calls fails. */
export interface UnsentCookieStore {
  list(): Promise<UnsentCookies[]>;
  find(owner: CookieOwner): Promise<UnsentCookies | undefined>;
  /** In place of the owner's last ones. */
  keep(unsent: UnsentCookies): Promise<void>;
  remove(owner: CookieOwner): Promise<void>;
}
