import { asRecord } from "#shared/looseRecords.ts";
import { resolveLaunchEnvId } from "./assignedStores.ts";
import {
  type BrowserManagementClient,
  createBrowserManagementClient,
  endpoint,
  requestBrowserManagement,
} from "./BrowserManagementClient.ts";
import { fetchIdentityProfile } from "./fetchIdentityProfile.ts";
import { fetchLaunchConfig, type LaunchConfig, requireCompany } from "./LaunchConfig.ts";
import { BrowserManagementError, refusalOf } from "./managementErrors.ts";
import { createRuntimeSession, releaseRuntimeSession } from "./runtimeSessions.ts";

/** Asks whether the store may run, and how. On success its runtime session is the caller's to release. */
export async function prepareStoreRuntimeLaunch(
  current: BrowserManagementClient,
  storeId: string,
  givenEnvId?: string,
): Promise<LaunchConfig> {
  // All under the company it begins with: after a switch, the session could not be released under the next one.
  const companyId = current.getCompanyId();
  const client = createBrowserManagementClient({ ...current, getCompanyId: () => companyId });

  const envId = await resolveLaunchEnvId(client, storeId, givenEnvId);
  const { authorized, reason } = await checkShopAccess(client, storeId);
  if (!authorized) throw accessRefusal(reason);
  const session = await createRuntimeSession(client, storeId, envId);
  try {
    const config = await fetchLaunchConfig(client, session);
    const { user: currentUser = config.storeInfo.currentUser, companyName } =
      (await fetchIdentityProfile(client)) ?? {};
    requireCompany(config.companyId, current.getCompanyId());
    return { ...config, storeInfo: { ...config.storeInfo, currentUser, companyName } };
  } catch (error) {
    // The client has logged a release that fails; the user needs to hear why the launch did.
    await releaseRuntimeSession(client, session.shopId, session.sessionId).catch(() => {});
    throw error;
  }
}

async function checkShopAccess(client: BrowserManagementClient, storeId: string) {
  const path = endpoint`shops/${storeId}/access-check`;
  const response = await requestBrowserManagement(client, path, { logName: "access-check" });
  const { ok, status } = response;
  // A service in trouble takes nobody's right away.
  const isOutage = status >= 500 || status === 408 || status === 429;
  if (!ok) throw refusalOf(response, "access-check", isOutage ? "ENV_CONFIG_FETCH_FAILED" : "PERMISSION_DENIED");
  const { authorized, reason } = asRecord(response.body);
  return { authorized: authorized === true, reason };
}

function accessRefusal(reason: unknown): BrowserManagementError {
  switch (reason) {
    case "IP_EXPIRED":
      return new BrowserManagementError("PROXY_DEVICE_EXPIRED", "该账号绑定的设备已过期，请续费后重试");
    case "NO_IP_BOUND":
      return new BrowserManagementError("PROXY_DEVICE_EXPIRED", "该账号未绑定设备，无法启动");
    default:
      return new BrowserManagementError("PERMISSION_DENIED", "你没有权限访问该账号");
  }
}
