import { asRecord, firstText, type LooseRecord, recordsIn } from "#shared/looseRecords.ts";
import { type BrowserManagementClient, endpoint, requestBrowserManagement } from "./BrowserManagementClient.ts";
import { BrowserManagementError, refusalOf } from "./managementErrors.ts";

/** The device that a store's environment is bound to. */
export interface RuntimeBindingSnapshot {
  shopId: string;
  envId: string;
  boundIpId: string | null;
  boundIp: string | null;
  launchable: boolean;
}

export const ASSIGNED_STORES_PATH = endpoint`shops?assignedToMe=true`;

/** The environment that a launch takes when it is given none. */
export function defaultEnvOf(envs: LooseRecord[]): LooseRecord | undefined {
  return envs.find((env) => env.launchable === true) ?? envs[0];
}

export async function resolveLaunchEnvId(
  client: BrowserManagementClient,
  storeId: string,
  givenEnvId?: string,
): Promise<string> {
  if (givenEnvId?.trim()) return givenEnvId.trim();
  const env = defaultEnvOf((await fetchEnvs(client, storeId, "stores:list-for-launch", "resolve envId")) ?? []);
  if (env?.launchable === false) {
    const message = "该店铺当前不可用，无法启动浏览器。请在店铺列表确认状态后重试，或联系管理员。";
    throw new BrowserManagementError("ENV_CONFIG_FETCH_FAILED", message);
  }
  const envId = firstText(env, "envId", "id");
  if (!envId) throw new BrowserManagementError("ENV_CONFIG_FETCH_FAILED", "缺少浏览器环境 ID，请刷新店铺列表后重试");
  return envId;
}

/** Null when the store or its environment is no longer in the list. An answer without a list says nothing about it. */
export async function fetchRuntimeBindingSnapshot(
  client: BrowserManagementClient,
  shopId: string,
  envId: string,
): Promise<RuntimeBindingSnapshot | null> {
  const envs = await fetchEnvs(client, shopId, "stores:list-for-runtime-watch", "fetch runtime binding snapshot");
  if (!envs) throw new BrowserManagementError("ENV_CONFIG_FETCH_FAILED", "The answer has no list of stores");
  const env = envs.find((candidate) => firstText(candidate, "envId", "id") === envId);
  if (!env) return null;
  return {
    shopId,
    envId,
    boundIpId: firstText(env, "boundIpId", "ipId") ?? null,
    boundIp: firstText(env, "boundIp", "ip", "address", "host") ?? null,
    launchable: env.launchable !== false,
  };
}

async function fetchEnvs(client: BrowserManagementClient, storeId: string, logName: string, what: string) {
  const response = await requestBrowserManagement(client, ASSIGNED_STORES_PATH, { logName });
  if (!response.ok) throw refusalOf(response, what);
  const { shops } = asRecord(response.body);
  if (!Array.isArray(shops)) return undefined;
  const store = recordsIn(shops).find((candidate) => firstText(candidate, "shopId", "storeId", "id") === storeId);
  return recordsIn(store?.envs);
}
