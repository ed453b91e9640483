import { lookup } from "node:dns/promises";
import { BlockList, isIP } from "node:net";
import { isLoopbackHost } from "@korvane/settings";
import { withTimeout } from "es-toolkit";
import { isWebSearch } from "./isWebSearch.ts";
import { toBeAllowed } from "./leave.ts";
import { siteOf } from "./siteOf.ts";
import { type Operation, operationOn, type ToolRun, type ToolScope } from "./Tool.ts";

const LOOKUP_LIMIT_MS = 2_000;
const PRIVATE_NETWORKS =
  "0.0.0.0/8 10.0.0.0/8 100.64.0.0/10 127.0.0.0/8 169.254.0.0/16 172.16.0.0/12 192.168.0.0/16 ::/127 fc00::/7 fe80::/10";

/** On this computer or in the user's own network, as far as the name or number itself tells. */
export function isPrivateHost(hostname: string): boolean {
  const ip = hostname.replace(/^\[|\]$/g, "");
  if (!isIP(ip)) return isLoopbackHost(hostname.replace(/\.$/, ""));
  const familyOf = (address: string) => (isIP(address) === 4 ? "ipv4" : "ipv6");
  const networks = new BlockList();
  for (const [start = "", bits] of PRIVATE_NETWORKS.split(" ").map((network) => network.split("/"))) {
    networks.addSubnet(start, Number(bits), familyOf(start));
  }
  return networks.check(ip, familyOf(ip));
}

/** Throws when one of the names or numbers that stand for this address is private, and the user didn't ask for it. */
export function requireReachable(address: URL, { run, past }: ToolScope, hosts = [address.hostname]): void {
  if (!hosts.some(isPrivateHost) || isOwnPage(address, run) || past.isNamed(address.host)) return;
  throw new Error(run.say("web.privateAddress", { host: address.origin }));
}

/** Of Korvane's own services. */
export function isOwnPage({ host }: URL, { services }: ToolRun): boolean {
  const { serviceOrigins, gatewayOrigin, shellWebOrigin } = services.surroundings.settings;
  const origins = [...serviceOrigins, gatewayOrigin ?? "", shellWebOrigin ?? ""];
  return origins.some((origin) => URL.parse(origin)?.host === host);
}

/** The same, for whoever doesn't make the connection itself: by what the name stands for at this moment. */
export async function requireReachableByName(address: URL, scope: ToolScope): Promise<void> {
  requireReachable(address, scope);
  // A name that isn't found here fails later, with the words of whoever connects.
  const found = await withTimeout(() => lookup(address.hostname, { all: true }), LOOKUP_LIMIT_MS).catch(() => []);
  requireReachable(
    address,
    scope,
    found.map((it) => it.address),
  );
}

/**
 * What the user has to allow before this address is opened, if anything. One was given when they have named its site, or
 * when it stands just so in a page, a search's results or a file of theirs.
 */
export function openingOf(address: URL, { run, past }: ToolScope): Operation | undefined {
  const site = siteOf(address);
  if (isWebSearch(address) || isOwnPage(address, run)) return undefined;
  if (past.isNamed(site) || past.isNamed(address.host) || past.hasFound(address)) return undefined;
  const shown = operationOn(run.say("web.openAddress"), site, [["url", run.say("labels.address"), address.href]]);
  return toBeAllowed("openAddress", run, shown, [{ label: run.say("web.allowSite"), where: site }]);
}
