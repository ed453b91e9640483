/*
 * Answers whether a store's browser may open an address. The store's own domain list is tried
 * first, and a host that isn't on it is judged by the management service. Verdicts are kept in
 * memory by host and shared by all stores, since the service is asked about the host alone.
 */
import { asRecord } from "#shared/looseRecords.ts";
import { parseUrl } from "#shared/parseUrl.ts";
import { json } from "../answers.ts";
import type { BrowserServerParts } from "../BrowserServerParts.ts";
import type { Registered } from "../Registrations.ts";
import { get, type Route } from "../Route.ts";

const ALLOW_ALL = "allow.all.domain";
/**
 * A verdict holds for half an hour, but a failed check for one minute, so that a short outage
 * doesn't block a host for long.
 */
const VERDICT_TTL_MS = 30 * 60_000;
const FAILURE_TTL_MS = 60_000;

/** Whether a store's browser may go to an address: by the store's allowed domains, else by the service's verdict. */
export function navigationPolicyRoute(parts: BrowserServerParts, { navigationPolicies }: Registered): Route {
  const verdicts = new Map<string, { allowed: boolean; expiresAt: number }>();

  async function isAllowed(storeId: string, address: URL | undefined): Promise<boolean> {
    if (!address) return false;
    // Lower case, because the hostname of a parsed web address is lower case too. A store without
    // a registered policy ends up with an empty list.
    const domains = Array.from(navigationPolicies.get(storeId) ?? [], (domain) => domain.toLowerCase());
    if (domains.length === 0 || !/^https?:$/.test(address.protocol)) return true;
    const host = address.hostname;
    // The added dot keeps the match on whole labels: "a.b.shop.example" belongs to "shop.example",
    // "myshop.example" doesn't.
    const isListed = domains.some((domain) => domain === ALLOW_ALL || host === domain || host.endsWith(`.${domain}`));
    return isListed || verdictOn(host);
  }

  async function verdictOn(host: string): Promise<boolean> {
    const known = verdicts.get(host);
    // An entry is stale at the very moment it expires: a failure at 0 still answers at 59,999 and
    // is checked again at 60,000.
    if (known && known.expiresAt > parts.now()) return known.allowed;
    const { allowed, ttlMs } = await checkDomain(parts, host);
    verdicts.set(host, { allowed, expiresAt: parts.now() + ttlMs });
    return allowed;
  }

  return get(async (request) => {
    const [storeId, url] = request.requireParams("storeId", "url");
    return json({ allowed: await isAllowed(storeId, parseUrl(url)) });
  });
}

async function checkDomain({ loadManagement, logBrowserMode }: BrowserServerParts, host: string) {
  try {
    const { requestJson } = await loadManagement();
    const request = { method: "POST", body: { hostname: host }, logName: "domain-check" } as const;
    const { ok, status, body } = await requestJson("/v1/browser-management/domain-check", request);
    if (!ok) throw new Error(`domain-check responded ${status}`);
    // Anything but a literal true counts as a refusal, also a reply without the field.
    return { allowed: asRecord(body).allowed === true, ttlMs: VERDICT_TTL_MS };
  } catch (error) {
    logBrowserMode("warn", "[browser-mode][domain-check] request failed, fail-closed", { host, error });
    return { allowed: false, ttlMs: FAILURE_TTL_MS };
  }
}
