import type { Store, StoreEnv } from "./storeRecords.ts";

const DAY_MS = 24 * 3_600_000;

/** One that runs, and one for each way in which a launch is refused. */
export function acmeStores(now: number): Record<string, Store> {
  const env = (number: number, region: string, rest: Partial<StoreEnv> = {}, daysLeft = 3650): StoreEnv => ({
    launchable: true,
    ip: { id: `ip${number}`, address: `203.0.113.${6 + number}`, region, expiresAt: now + daysLeft * DAY_MS },
    concurrencyLimit: 2,
    colleagueSessions: 0,
    cookies: null,
    passkeys: [],
    ...rest,
  });
  return {
    s1: { ...store("Acme US", "us", "amazon.com", { e1: env(1, "United States") }), oneTimeCode: "123456" },
    s2: store("Acme DE", "de", "amazon.de", { e2: env(2, "Germany", { launchable: false }), e7: env(7, "Germany") }),
    s3: store("Acme UK", "uk", "amazon.co.uk", { e3: env(3, "United Kingdom", { ip: null }) }),
    s4: store("Acme JP", "jp", "amazon.co.jp", { e4: env(4, "Japan", {}, -3) }),
    s5: {
      ...store("Acme TikTok", "us", "tiktok.com", { e5: env(5, "United States", { colleagueSessions: 2 }) }),
      platform: "tiktok",
      loginUrl: "https://seller-us.tiktok.com/account/login",
    },
    s6: { ...store("Acme CA", "ca", "amazon.ca", { e6: env(6, "Canada") }), accessRefused: true },
  };
}

function store(name: string, site: string, domain: string, envs: Store["envs"]): Store {
  return {
    company: "c1",
    name,
    platform: "amazon",
    site,
    loginUrl: `https://sellercentral.${domain}/ap/signin`,
    loginAccount: "ann@example.com",
    loginPassword: "local",
    oneTimeCode: null,
    allowedDomains: [domain],
    accessRefused: false,
    hasDemoPlugin: false,
    envs,
  };
}
