import { check, ifValid, isPlainObject, ManagedPasskey } from "@korvane/protocol";
import { asRecord, firstNumber, firstText, type LooseRecord, recordsIn } from "#shared/looseRecords.ts";
import { SafeName } from "../plugins/ManagedBrowserPlugin.ts";
import { type BrowserManagementClient, endpoint, requestBrowserManagement } from "./BrowserManagementClient.ts";
import { type LaunchPlugins, parseLaunchConfigPlugins } from "./launchPlugins.ts";
import { BrowserManagementError, refusalOf } from "./managementErrors.ts";
import { resolveProxyTokenExpiry } from "./resolveProxyTokenExpiry.ts";
import type { RuntimeSession } from "./runtimeSessions.ts";
import { buildStoreInfo, type StoreInfo } from "./StoreInfo.ts";

/** With which address, fingerprint, login and plugins a store runs. */
export interface LaunchConfig extends RuntimeSession, LaunchPlugins {
  /** Time zone and locale may be empty. */
  fingerprint: { seed: number; platform: "windows" | "macos" | "linux"; timezone: string; locale: string };
  /** The point of presence, through which the store reaches the internet. */
  popEndpoint: { host: string; port: number };
  /** For the point of presence. */
  token: string;
  proxyTokenExpiresAt: string;
  accountId: string;
  companyId: string;
  storeInfo: StoreInfo;
  /** In lower case. */
  allowedDomains: Set<string>;
  passkeys: ManagedPasskey[];
}

/** Asked again, it gives a new token for the same session. */
export async function fetchLaunchConfig(
  client: BrowserManagementClient,
  session: RuntimeSession,
): Promise<LaunchConfig> {
  const path = endpoint`shops/${session.shopId}/runtime-sessions/${session.sessionId}/launch-config`;
  const response = await requestBrowserManagement(client, path, { logName: "launch-config" });
  if (response.ok) return parseLaunchConfig(response.body, session, client.getCompanyId(), client.now());
  const code = response.status === 404 ? "PROXY_DEVICE_EXPIRED" : "ENV_CONFIG_FETCH_FAILED";
  throw refusalOf(response, "fetch launch-config", code);
}

/** A faulty plugin or passkey is left out; only what the store can't run without fails it. */
export function parseLaunchConfig(
  body: unknown,
  fallback: RuntimeSession,
  currentCompanyId: string | null,
  now: number,
): LaunchConfig {
  if (!isPlainObject(body)) throw invalid("launch-config 响应格式无效");
  const accountId = firstText(body.identity, "userId", "accountId") ?? "browser-member";
  const companyId = requireCompany(firstText(body.identity, "workspaceId", "companyId"), currentCompanyId);
  const token = firstText(body, "proxyToken", "token");
  if (!token) throw invalid("launch-config 缺少 proxyToken");
  const host = firstText(body.popEndpoint, "host");
  if (!host) throw invalid("launch-config 缺少 popEndpoint.host");

  const envId = firstText(body, "envId") ?? fallback.envId;
  const explicitExpiry = firstText(body, "proxyTokenExpiresAt", "tokenExpiresAt", "expiresAt");
  return {
    shopId: firstText(body, "shopId") ?? fallback.shopId,
    envId,
    sessionId: firstText(body, "sessionId") ?? fallback.sessionId,
    fingerprint: fingerprintOf(asRecord(body.fingerprintConfig, body.fingerprint), now),
    popEndpoint: { host, port: firstNumber(body.popEndpoint, "port") ?? 443 },
    token,
    proxyTokenExpiresAt: resolveProxyTokenExpiry(token, explicitExpiry, now),
    accountId,
    companyId,
    storeInfo: buildStoreInfo(body, { storeId: fallback.shopId, envId, accountId, companyId }),
    allowedDomains: domainsOf(body.allowedDomains),
    ...parseLaunchConfigPlugins(body.plugins),
    passkeys: recordsIn(body.passkeys).flatMap((given) => ifValid(ManagedPasskey, given) ?? []),
  };
}

/** The company's id names the folder of the store's profile. */
export function requireCompany(given: string | undefined, currentCompanyId: string | null): string {
  const companyId = check(SafeName, given);
  if (companyId.ok && companyId.value === (currentCompanyId ?? companyId.value)) return companyId.value;
  throw invalid("launch-config company identity is missing or inconsistent");
}

function fingerprintOf(given: LooseRecord, now: number): LaunchConfig["fingerprint"] {
  const platform = firstText(given, "platform");
  return {
    seed: firstNumber(given, "seed") ?? now,
    platform: platform === "macos" || platform === "linux" ? platform : "windows",
    timezone: firstText(given, "timezone") ?? "",
    locale: firstText(given, "locale", "language") ?? "",
  };
}

function domainsOf(list: unknown): Set<string> {
  const texts = Array.isArray(list) ? list.filter((item) => typeof item === "string") : [];
  return new Set(texts.map((text) => text.trim().toLowerCase()).filter(Boolean));
}

function invalid(message: string): BrowserManagementError {
  return new BrowserManagementError("ENV_CONFIG_FETCH_FAILED", message);
}
