import { openRecord, z } from "@korvane/protocol";
import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";

const CookieOwner = openRecord({ companyId: z.string(), storeId: z.string(), envId: z.string() });
export type CookieOwner = z.infer<typeof CookieOwner>;

/** A store's sign-in that the service doesn't have yet. Another version may write more into its file. */
export const KeptCookies = openRecord({
  owner: CookieOwner,
  /** When those were saved that their browser began with, as the service says it. */
  basedOn: z.string().nullable().optional(),
  /** Whether they are dropped if somebody else has saved theirs since. */
  givesWay: z.boolean(),
  /** Until the keyring opens. */
  sealedCookies: z.string().optional(),
});

export interface UnsentCookies extends z.infer<typeof KeptCookies> {
  /** All that the browser had last. Missing as long as they can't be read. */
  cookies?: Cookie[];
}

/** Where they wait, also across runs. None of its calls fails. */
export interface UnsentCookieStore {
  list(): Promise<UnsentCookies[]>;
  /** In place of the same owner's. */
  keep(unsent: UnsentCookies): Promise<void>;
  /** Unless others have taken their place. */
  remove(unsent: UnsentCookies): Promise<void>;
}
