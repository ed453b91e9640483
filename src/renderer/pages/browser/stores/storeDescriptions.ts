import type { BrowserStoreEntry } from "#shared/browser-mode/BrowserStoreEntry.ts";
import { translate } from "../../../i18n/i18n.ts";

export function storeNameOf(stores: readonly BrowserStoreEntry[], storeId: string): string {
  return stores.find((store) => store.storeId === storeId)?.storeName ?? translate("browser:browserLaunchEnvironment");
}

export function formatPlatformSite({ platform, site }: BrowserStoreEntry): string {
  return [platform.trim(), site.trim()].filter(Boolean).join(" - ");
}

export function isDeviceExpired({ boundIpExpiresAt }: BrowserStoreEntry): boolean {
  return boundIpExpiresAt !== null && Date.parse(boundIpExpiresAt) < Date.now();
}

export function describeUnavailableReason(store: BrowserStoreEntry): string {
  const { ip, activeSessionCount: active, concurrencyLimit: limit } = store;
  if (!ip) return translate("browser:unavailableReasonNoBoundIp");
  if (isDeviceExpired(store)) return translate("browser:unavailableReasonBoundIpExpired");
  if (limit !== null && active >= limit) return translate("browser:sessionLimitExceededWithCount", { active, limit });
  return translate("browser:unavailableReasonGeneric");
}
