import { isPlainObject } from "@korvane/protocol";
import { getDomain } from "tldts";
import { parseUrl } from "#shared/parseUrl.ts";
import type { CdpFields } from "../../devtools/connection/cdpFields.ts";

/** In the DevTools protocol's own form, which is also how the cloud keeps them. */
export type Cookie = CdpFields;

/** The registrable domain of a store's login address. Only its cookies travel between the cloud and the browser. */
export function cookieSyncDomainOf(loginUrl: string | null | undefined): string | null {
  const host = parseUrl(loginUrl ?? "")?.hostname;
  return host ? getDomain(host) : null;
}

/** The cloud may name an address instead of a domain. */
function hostOfCookie({ domain, url }: Cookie): string {
  const host = typeof domain === "string" ? domain : (parseUrl(String(url))?.hostname ?? "");
  return host.trim().toLowerCase().replace(/\.+$/, "");
}

/** Those of the domain and of the hosts below it. */
export function filterCookiesForDomain(cookies: readonly unknown[], domain: string): Cookie[] {
  return cookies.filter(isPlainObject).filter((cookie) => {
    const host = hostOfCookie(cookie);
    return host === domain || host.endsWith(`.${domain}`);
  });
}
