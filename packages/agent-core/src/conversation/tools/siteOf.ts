import { getDomain } from "tldts";

/** An owner can have any number of names below their own, so "a.shop.example" and "b.shop.example" are one site. */
export function siteOf({ hostname }: URL): string {
  return getDomain(hostname, { allowPrivateDomains: true }) ?? hostname;
}
