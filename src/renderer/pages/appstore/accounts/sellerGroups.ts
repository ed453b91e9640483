import type { AmazonScAccount } from "../service/accountRecords.ts";

/** A seller, whose accounts are shops on several marketplaces. */
export interface SellerGroup extends Pick<AmazonScAccount, "name" | "platformId" | "authState"> {
  key: string;
  accounts: AmazonScAccount[];
}

/** By the keys of their texts. */
const REGIONS: ["northAmerica" | "southAmerica" | "europe" | "southeastAsia", string[]][] = [
  ["northAmerica", ["US", "CA", "MX"]],
  ["southAmerica", ["BR", "AR", "CL", "CO"]],
  ["europe", ["UK", "DE", "FR", "IT", "ES", "NL", "SE", "PL"]],
  ["southeastAsia", ["SG", "MY", "TH", "PH", "VN", "ID"]],
];

/** The first account tells. */
export function sellerRegionOf({ accounts: [first] }: SellerGroup) {
  const site = first?.marketplaceId.trim().toUpperCase() ?? "";
  return REGIONS.find(([, sites]) => sites.includes(site))?.[0];
}

/** One authorized account is enough for the seller to count as authorized. */
export function groupSellerAccounts(accounts: readonly AmazonScAccount[]): SellerGroup[] {
  const groups = new Map<string, SellerGroup>();
  for (const account of accounts) {
    const { name, aliasName, accountCode, platformId, authState } = account;
    const key = `${name}:${platformId ?? accountCode}`;
    const group = groups.get(key);
    if (!group) {
      groups.set(key, { key, name: name || aliasName || accountCode, platformId, authState, accounts: [account] });
      continue;
    }
    group.accounts.push(account);
    if (authState === "authorized") group.authState = authState;
  }
  return [...groups.values()];
}
