import { nonBlankText, positiveInteger, strictRecord } from "@korvane/protocol";
import { json, Refusal } from "../http/answers.ts";
import type { MemberCall } from "../http/routing.ts";
import type { ApplicationAccount } from "../state.ts";
import { lookUp } from "../World.ts";

const AccountsQuery = strictRecord({
  currentPage: positiveInteger,
  pageSize: positiveInteger,
  appCode: nonBlankText.optional(),
  appId: nonBlankText.optional(),
});
const CONNECTED_AT = "2026-03-01T16:30:00Z";
const SELLER_REGIONS: Record<string, string> = { US: "NA", CA: "NA", UK: "EU", DE: "EU" };

interface AccountKind {
  needsWorkspaceHeader?: true;
  /** Where the path doesn't say it, the request does. */
  appCode?: string;
  toRows(accounts: ApplicationAccount[], appId: string): object[];
}

/** By their name in the path. Each lists its accounts in a form of its own. */
const ACCOUNT_KINDS: Record<string, AccountKind> = {
  "amazon-vc": {
    needsWorkspaceHeader: true,
    appCode: "AMAZON_VC",
    toRows: (accounts) => accounts.map(describeVendorAccount),
  },
  "amazon-ads": {
    needsWorkspaceHeader: true,
    appCode: "AMAZON_ADS",
    toRows: (accounts) => accounts.map(describeAdsAccount),
  },
  "amazon-sc": { appCode: "AMAZON_SC", toRows: (accounts) => accounts.map(describeSellerAccount) },
  tiktok: { appCode: "TIKTOK", toRows: (accounts) => accounts.map(describeTikTokShop) },
  lingxing: { appCode: "LINGXING", toRows: describeLingxingConnections },
  composio: { toRows: (accounts, appId) => accounts.map((account) => describeComposioAccount(account, appId)) },
};

export function listAccountsOfKind({ world: { state }, request, member, wildcards }: MemberCall) {
  const { currentPage, pageSize, ...query } = request.requireBody(AccountsQuery);
  const kind = lookUp(ACCOUNT_KINDS, wildcards[0] ?? "");
  const appCode = kind?.appCode ?? query.appCode;
  if (!kind || !appCode) throw new Refusal(404, "NOT_FOUND", "There is no such list.");
  if (kind.needsWorkspaceHeader) request.requireHeader("x-korvane-workspace-id", member.company);

  const appId = lookUp(lookUp(state.applications, member.company) ?? {}, appCode)?.appId ?? "";
  const accounts = (lookUp(state.applicationAccounts, member.company) ?? []).filter((it) => it.appCode === appCode);
  const rows = kind.toRows(accounts, appId);
  const startIndex = (currentPage - 1) * pageSize;
  const end = startIndex + pageSize;
  const paging = { currentPage, pageSize, startIndex, totalNum: rows.length, isMore: end < rows.length };
  const data = { ...paging, totalPage: Math.ceil(rows.length / pageSize), data: rows.slice(startIndex, end) };
  return json({ code: 200, data });
}

const isInUse = ({ authState }: ApplicationAccount) => authState === "authorized";

function describeVendorAccount(account: ApplicationAccount) {
  const { accountCode, aliasName, marketplaceCode, authState } = account;
  return {
    accountCode,
    aliasName,
    marketplaceCode,
    authState,
    accountEmail: `${accountCode.toLowerCase()}@acme.example`,
    marketplaceId: marketplaceCode,
    initialSyncEnabled: isInUse(account),
  };
}

function describeAdsAccount(account: ApplicationAccount) {
  const { accountCode: entityId, aliasName, marketplaceCode: countryCode, authState } = account;
  const accountTypeTag = Number(account.accountId) % 2 === 0 ? "vendor" : "seller";
  return { entityId, aliasName, accountTypeTag, countryCode, authState, initialSyncEnabled: isInUse(account) };
}

/** What the rows of sellers and shops have in common. */
function describeSyncedAccount(account: ApplicationAccount) {
  const { accountId, accountCode, name, aliasName, marketplaceCode: marketplaceId, authState } = account;
  return {
    accountId: Number(accountId),
    accountCode,
    name,
    aliasName,
    marketplaceId,
    authState,
    platformId: `seller-${name.toLowerCase()}`,
    initialSyncEnabled: isInUse(account),
    initialSyncStatus: null,
  };
}

function describeSellerAccount(account: ApplicationAccount) {
  return { ...describeSyncedAccount(account), storeApiAuthState: account.authState };
}

function describeTikTokShop(account: ApplicationAccount) {
  const shopType = isInUse(account) ? "LOCAL" : "CROSS_BORDER";
  return { ...describeSyncedAccount(account), shopType, connectedAt: CONNECTED_AT };
}

function describeComposioAccount(account: ApplicationAccount, appId: string) {
  const { accountId, accountCode, appCode, aliasName: accountName, authState } = account;
  return { accountId, accountCode, appId, appCode, accountName, authState, memberCount: 1, connectedAt: CONNECTED_AT };
}

/** One connection holds them all, by their sellers. */
function describeLingxingConnections(accounts: ApplicationAccount[]) {
  if (accounts.length === 0) return [];
  const scAccounts = [...new Set(accounts.map(({ name }) => name))].map((accountName, index) => {
    const own = accounts.filter(({ name }) => name === accountName);
    const stores = own.map(({ accountId, accountCode, aliasName, marketplaceCode, authState }) => ({
      accountId: Number(accountId),
      storeCode: accountCode,
      storeName: aliasName,
      marketplaceId: marketplaceCode,
      platformStatus: authState === "authorized" ? 1 : 2,
    }));
    const region = lookUp(SELLER_REGIONS, own[0]?.marketplaceCode ?? "");
    return { sellerAccountId: String(index + 1), sellerId: `A${index + 1}`, accountName, region, stores };
  });
  return [
    { credentialId: 1, credentialName: "Lingxing", authState: "authorized", lastVerifiedAt: CONNECTED_AT, scAccounts },
  ];
}
