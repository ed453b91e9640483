import { nonBlankText, strictRecord } from "./checkKit.ts";
import type * as z from "./z.ts";

/** The signed-in account and the company it works in. */
export const AppContext = strictRecord({ accountId: nonBlankText, companyId: nonBlankText });
export type AppContext = z.infer<typeof AppContext>;

/** False when either is missing: nobody signed in is not a context. */
export function isSameContext(a: AppContext | null | undefined, b: AppContext | null | undefined): boolean {
  return !!a && !!b && a.accountId === b.accountId && a.companyId === b.companyId;
}
