import type { BrowserStoreEntry } from "#shared/browser-mode/BrowserStoreEntry.ts";
import { asRecord, firstNumber, firstText, type LooseRecord, recordsIn } from "#shared/looseRecords.ts";
import { ASSIGNED_STORES_PATH, defaultEnvOf } from "./assignedStores.ts";
import type { BrowserManagementClient } from "./BrowserManagementClient.ts";
import { maskAccount } from "./StoreInfo.ts";

/** The stores that are assigned to the signed-in member, in the service's order. */
export async function fetchStoresList(client: BrowserManagementClient): Promise<{ stores: BrowserStoreEntry[] }> {
  const { ok, status, body } = await client.requestJson(ASSIGNED_STORES_PATH, { logName: "stores:list" });
  if (!ok) throw new Error(`browser-management shops list failed: ${status}`);
  const stores = recordsIn(asRecord(body).shops).flatMap((shop) => normalizeStoreListEntry(shop) ?? []);
  const details = { source: "browser-management", count: stores.length };
  client.logBrowserMode("log", "[browser-management] stores:list mapped", details);
  return { stores };
}

/** Nothing for a store without an id. */
function normalizeStoreListEntry(shop: LooseRecord): BrowserStoreEntry | undefined {
  const storeId = firstText(shop, "storeId", "shopId", "id");
  if (!storeId) return undefined;
  const env = defaultEnvOf(recordsIn(shop.envs));
  const address = asRecord(shop.ipBinding, shop.ip, shop.proxy);
  const login = firstText(shop, "loginAccount", "account", "username");
  return {
    storeId,
    envId: firstText(env, "envId", "id") ?? null,
    storeName: firstText(shop, "storeName", "shopName", "name") ?? "未命名店铺",
    platform: firstText(shop, "platform") ?? firstText(env, "platform", "envName", "name") ?? "",
    site: firstText(shop, "site") ?? firstText(env, "site") ?? "",
    location:
      firstText(shop, "location") ??
      firstText(env, "boundIpRegion", "region", "location") ??
      firstText(address, "location", "region", "city", "countryName", "country") ??
      "",
    ip:
      firstText(shop, "exitIp") ??
      firstText(env, "boundIp", "ip", "address", "host") ??
      firstText(address, "ip", "address", "host") ??
      null,
    maskedAccount: firstText(shop, "maskedAccount") ?? (login ? maskAccount(login) : null),
    launchable: env?.launchable !== false,
    boundIpExpiresAt: firstText(env, "boundIpExpiresAt") ?? null,
    activeSessionCount: firstNumber(env, "activeSessionCount") ?? 0,
    concurrencyLimit: firstNumber(env, "concurrencyLimit") ?? null,
  };
}
