import { isIP } from "node:net";

/** Such as "co" in "shop.co.uk": what stands before it is the owner's. */
const SHARED_SECOND_LABEL = /^(ac|co|com|edu|go|gov|ne|net|or|org)$/;

/** An owner can have any number of names below their own, so "a.shop.example" and "b.shop.example" are one site. */
export function siteOf({ hostname }: URL): string {
  if (isIP(hostname) || hostname.startsWith("[")) return hostname;
  const labels = hostname.replace(/\.$/, "").split(".");
  return labels.slice(SHARED_SECOND_LABEL.test(labels.at(-2) ?? "") ? -3 : -2).join(".");
}
