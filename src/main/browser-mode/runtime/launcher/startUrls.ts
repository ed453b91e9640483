import { DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import type { ServiceAddress } from "@korvane/settings";
import { parseUrl } from "#shared/parseUrl.ts";
import { isPasswordManagerUrl } from "./hooks/builtInPages.ts";

/** Where our own pages are served. */
export interface PageHosts {
  shellWeb: ServiceAddress;
  /** Nothing while the browser server doesn't listen. */
  getBrowserServerPort(): number | null | undefined;
}

/** A store starts on a page that asks for nothing, so that its hooks stand before its first request. */
export const BOOTSTRAP_PAGE_URL = "about:blank";

export function securityCheckUrl({ shellWeb }: PageHosts): string {
  return `${shellWeb.url}/security-check`;
}

/** The last argument of the direct browser's command line. */
export function directStartUrl(url: string | undefined, hosts: PageHosts): string {
  const address = url?.trim();
  if (!address && !hosts.shellWeb.configured) return "about:blank";
  if (!address) return withRuntimeQuery(`${hosts.shellWeb.url}/welcome`, DIRECT_RUNTIME_KEY, hosts);
  // The browser would take it for a flag, and some flags run commands.
  if (/^[-/]/.test(address)) throw new Error("Invalid browser start address");
  return isPasswordManagerUrl(address) ? address : withRuntimeQuery(address, DIRECT_RUNTIME_KEY, hosts);
}

/** Tells our pages which browser they are in, and where the browser server listens. */
export function withRuntimeQuery(address: string, storeId: string, hosts: PageHosts): string {
  const port = hosts.getBrowserServerPort();
  const query = new URLSearchParams({ storeId, ...(port && { browserServerPort: String(port) }) });
  const url = parseUrl(address);
  if (!url) return `${address}${address.includes("?") ? "&" : "?"}${query}`;
  for (const [name, value] of query) url.searchParams.set(name, value);
  return url.href;
}
