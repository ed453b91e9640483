import { strictRecord, z } from "@korvane/protocol";
import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";

/** What a store's browser has changed, as long as the service doesn't know of it. Nothing can be read from a mark. */
export const UnsentChanges = strictRecord({
  companyId: z.string(),
  storeId: z.string(),
  envId: z.string(),
  storeName: z.string(),
  /** The mark of what the service had when the browser began, or of what the person has chosen this one over. */
  was: z.string(),
  /** The mark of the browser's latest cookies. */
  is: z.string(),
  /** Whether the person may have signed in there. Otherwise the site has renewed what was there, as it does all day. */
  isNewSignIn: z.boolean(),
  /** The marks of the service's cookies that the browser never had, and so can't have taken away. */
  refused: z.array(z.string()),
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
