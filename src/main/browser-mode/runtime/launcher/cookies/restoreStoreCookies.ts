import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { RuntimeLog } from "../RuntimeLog.ts";
import { type Cookie, filterCookiesForDomain } from "./cookieDomain.ts";

type CookieJar = Pick<NativeCdpBrowser, "getCookies" | "setCookies">;

/**
 * Makes the domain's cookies in the browser exactly the given ones; other domains keep theirs. Never fails, and tells
 * whether the browser took them all.
 */
export async function restoreStoreCookies(
  jar: CookieJar,
  { cookies, domain }: { cookies: readonly unknown[]; domain: string },
  log: RuntimeLog,
): Promise<boolean> {
  try {
    const stale = filterCookiesForDomain(await jar.getCookies(), domain);
    const expired = stale.map((cookie) => ({ ...cookie, expires: 0 }));
    await setCookies(jar, expired);
  } catch (error) {
    log("warn", "[native-cdp] failed to clear stale store cookies", summarizeError(error));
  }
  try {
    await setCookies(jar, filterCookiesForDomain(cookies, domain));
    return true;
  } catch (error) {
    log("warn", "[native-cdp] failed to initialize store cookies", summarizeError(error));
    return false;
  }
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
