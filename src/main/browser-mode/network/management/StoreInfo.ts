import { asRecord, firstExactText, firstText, type LooseRecord } from "#shared/looseRecords.ts";

export interface StoreUser {
  id: string;
  name: string;
  avatarUrl?: string;
}

/** What is shown of a store, and its login. */
export interface StoreInfo {
  storeName: string;
  platform: string;
  site?: string;
  location?: string;
  ip?: string;
  loginUrl?: string;
  accountId: string;
  companyId: string;
  companyName?: string;
  maskedAccount: string | null;
  currentUser: StoreUser;
  credentials?: { username?: string; password?: string };
}

/** From the body of a launch configuration. */
export function buildStoreInfo(
  body: LooseRecord,
  { storeId, envId, accountId, companyId }: Record<"storeId" | "envId" | "accountId" | "companyId", string>,
): StoreInfo {
  const { shop, env } = body;
  const info = asRecord(body.storeInfo);
  const login = asRecord(info.credentials, body.credentials);
  const username = firstText(login, "username", "loginAccount", "account");
  const password = firstExactText(login, "password", "loginPassword");
  const shared = (key: string) => firstText(info, key) ?? firstText(shop, key) ?? firstText(env, key);
  return {
    storeName:
      firstText(info, "storeName", "shopName", "name") ?? firstText(shop, "shopName", "storeName", "name") ?? storeId,
    platform: shared("platform") ?? envId,
    site: shared("site"),
    location: firstText(info, "location") ?? firstText(env, "boundIpRegion", "location", "region"),
    ip: firstText(info, "ip", "exitIp") ?? firstText(env, "boundIp", "ip"),
    loginUrl: firstText(info, "loginUrl"),
    accountId,
    companyId,
    maskedAccount: firstText(info, "maskedAccount") ?? (username ? maskAccount(username) : null),
    currentUser: userOf(asRecord(info.currentUser, body.currentUser, body.identity), accountId),
    ...((username || password) && { credentials: { ...(username && { username }), ...(password && { password }) } }),
  };
}

export function maskAccount(account: string): string {
  const atSign = account.indexOf("@");
  if (atSign > 0) return `${account.slice(0, 2)}***${account.slice(atSign)}`;
  return account.length > 4 ? `${account.slice(0, 2)}***${account.slice(-2)}` : account;
}

function userOf(member: LooseRecord, accountId: string): StoreUser {
  const id = firstText(member, "memberId", "id", "userId", "accountId") ?? accountId;
  const avatarUrl = firstText(member, "avatarUrl", "avatar");
  const name = firstText(member, "name", "userName", "displayName", "nickname") ?? id;
  return { id, name, ...(avatarUrl && { avatarUrl }) };
}
