/*
 * Compares whole origins, so another port or subdomain is foreign, and a service that isn't
 * configured never matches.
 */
import { parseUrl } from "#shared/parseUrl.ts";
import { pageSettings } from "../shell/pageSettings.ts";

export function isOwnService({ origin }: URL): boolean {
  const { business, gateway, webAdmin, objectStorage, releases, website } = pageSettings();
  return [business, gateway, webAdmin, objectStorage.endpoint, releases, website].some(
    ({ url, configured }) => configured && parseUrl(url)?.origin === origin,
  );
}
