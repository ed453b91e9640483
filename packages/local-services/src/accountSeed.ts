/*
 * Builds the list of connected accounts, many of them made by number so that long lists and the
 * various authorization states occur. acmeAccounts collects entries without ids and numbers them
 * at the end.
 */
import type { ApplicationAccount, Campaign } from "./state.ts";

/**
 * Taken in turn by account number: 1 gets "US", 5 "JP", and 6 "US" again.
 */
const SITES = ["US", "CA", "UK", "DE", "JP"];
/** By their numbers. */
const UNUSABLE_ADS_ACCOUNTS: Record<number, ApplicationAccount["authState"]> = {
  4: "expired",
  6: "connecting",
  8: "failed",
  9: "pending_device_binding",
};
const PRODUCTS = ["Desk lamp", "Floor lamp", "Garden light", "Night light", "Solar path light", "String light"];
const STRATEGIES = [
  ["auto", "sponsored_products"],
  ["exact", "sponsored_products"],
  ["brand", "sponsored_brands"],
  ["retargeting", "sponsored_display"],
] as const;

/** What Acme has connected to its applications. */
export function acmeAccounts(): ApplicationAccount[] {
  const accounts = [
    account("AMAZON_VC", "V1", "Acme US"),
    account("AMAZON_VC", "V2", "Acme DE", { marketplaceCode: "DE" }),
    ...numbered(23, (number) =>
      account("AMAZON_ADS", `E${number}`, number === 1 ? "Acme Ads" : `Acme Ads ${number}`, {
        marketplaceCode: SITES[(number - 1) % SITES.length],
        authState: UNUSABLE_ADS_ACCOUNTS[number] ?? "authorized",
        // The first has more than one search lists, the last has none.
        campaigns: campaignsOf(number).slice(0, number === 1 ? undefined : 23 - number),
      }),
    ),
    account("AMAZON_SC", "S1", "Acme US"),
    account("AMAZON_SC", "S2", "Acme CA", { marketplaceCode: "CA", authState: "unauthorized" }),
    account("TIKTOK", "T1", "Acme Shop"),
    account("TIKTOK", "T2", "Acme Outlet", { authState: "expired" }),
    account("LINGXING", "L1", "Acme US"),
    account("LINGXING", "L2", "Northpine UK", { name: "Northpine", marketplaceCode: "UK" }),
    ...numbered(21, (number) => account("GMAIL", `G${number}`, `team${number}@example.com`, { marketplaceCode: null })),
  ];
  // Ids follow the place in the list: V1 is "1", E1 "3" and G21 "52". An account put in between
  // shifts all ids behind it.
  return accounts.map((entry, index) => ({ ...entry, accountId: String(index + 1) }));
}

type NewAccount = Omit<ApplicationAccount, "accountId">;

/**
 * `rest` is spread last, so it overrides the defaults.
 */
function account(appCode: string, accountCode: string, aliasName: string, rest: Partial<NewAccount> = {}): NewAccount {
  return { appCode, accountCode, aliasName, name: "Acme", marketplaceCode: "US", authState: "authorized", ...rest };
}

function campaignsOf(accountNumber: number): Campaign[] {
  // Six products times four strategies make 24 campaigns, the strategy changing fastest. Account 2
  // numbers them from 200000 to 200023, so ids of different accounts don't meet. The caller keeps
  // the first ones: account 22 has just "Desk lamp auto".
  return PRODUCTS.flatMap((product) =>
    STRATEGIES.map(([strategy, adType]) => ({ name: `${product} ${strategy}`, adType })),
  ).map((campaign, index) => ({ ...campaign, id: String(accountNumber * 100_000 + index) }));
}

function numbered<Item>(count: number, make: (number: number) => Item): Item[] {
  return Array.from({ length: count }, (_, index) => make(index + 1));
}
