import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { RuntimeLog } from "../RuntimeLog.ts";
import { type Cookie, filterCookiesForDomain } from "./cookieDomain.ts";

type CookieJar = Pick<NativeCdpBrowser, "getCookies" | "setCookies">;

export interface CookieChoice {
  domain: string;
  /** Given what the browser has of the domain. Without an answer that stays. */
  choose?(own: Cookie[]): readonly Cookie[] | undefined;
}

/**
 * Makes the domain's cookies in the browser those that are chosen; other domains keep theirs. Never fails: what the
 * browser refuses, its snapshots lack.
 */
export async function restoreStoreCookies(
  jar: CookieJar,
  { domain, choose }: CookieChoice,
  log: RuntimeLog,
): Promise<void> {
  const warn = (what: string) => (error: unknown) =>
    log("warn", `[native-cdp] failed to ${what} store cookies`, summarizeError(error));
  const jarCookies = await jar.getCookies().catch(warn("clear stale"));
  const own = filterCookiesForDomain(jarCookies ?? [], domain);
  const chosen = choose?.(own);
  if (!chosen) return;
  const stale = own.filter((cookie) => !chosen.includes(cookie)).map((cookie) => ({ ...cookie, expires: 0 }));
  await setCookies(jar, stale).catch(warn("clear stale"));
  const missing = filterCookiesForDomain(chosen, domain).filter((cookie) => !own.includes(cookie));
  await setCookies(jar, missing).catch(warn("initialize"));
}

/** One bad cookie makes the browser refuse the whole list; it mustn't cost the store its sign-in. */
async function setCookies(jar: CookieJar, cookies: Cookie[]): Promise<void> {
  if (cookies.length === 0) return;
  await jar.setCookies(cookies).catch(async () => {
    const outcomes = await Promise.allSettled(cookies.map((cookie) => jar.setCookies([cookie])));
    const refusal = outcomes.find((outcome) => outcome.status === "rejected");
    if (refusal) throw refusal.reason;
  });
}
