import { refusal } from "./refusal.page.ts";

const OWN_NETWORK =
  /^(\[.+|(.+\.)?localhost|(0|10|127|169\.254|192\.168|172\.(1[6-9]|2\d|3[01])|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7]))\.[\d.]+)$/;

/**
 * Fails where another site's page shows what is in the user's own network. The browser asks before that, but not when it takes
 * all pages for a part of that network, because they come through a proxy there.
 */
export default function requireReach(): void {
  const isOwn = (origin: string) => OWN_NETWORK.test(URL.parse(origin)?.hostname ?? "");
  if (!isOwn(location.origin) || [...location.ancestorOrigins].every(isOwn)) return;
  throw refusal("this frame shows the user's own network, which no website's page may lead you to");
}
