import { parseUrl } from "#shared/parseUrl.ts";
import type { StoreInfo } from "../../../network/management/StoreInfo.ts";

export interface AutofillQuery {
  platform: string;
  site?: string;
}

const PLATFORM_KEYS = [
  "amazon",
  "shopee",
  "lazada",
  "tiktok",
  "mercadolibre",
  "aliexpress",
  "shopify",
  "walmart",
  "ebay",
];

/** What the store doesn't say of itself is read from its login address. */
export function resolveAutofillRuleQuery(
  info: Pick<StoreInfo, "platform" | "site" | "loginUrl">,
): AutofillQuery | null {
  const host = parseUrl(info.loginUrl ?? "")?.hostname ?? "";
  const platform = info.platform.trim() || resolvePlatformKey(host);
  if (!platform) return null;
  const ending = host.split(".").at(-1);
  const site = info.site?.trim() || (ending?.length === 2 ? ending : undefined);
  return site ? { platform, site } : { platform };
}

function resolvePlatformKey(name: string): string | null {
  const text = name.toLowerCase().replace(/mercado\s*libre/, "mercadolibre");
  return PLATFORM_KEYS.find((key) => text.includes(key)) ?? (text.replace(/[^a-z0-9]/g, "") || null);
}
