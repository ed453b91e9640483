import type { RuntimePageContext, StoreAgentUiState, StoreTarget } from "@korvane/protocol";
import type { StoreInfo } from "../../network/management/StoreInfo.ts";
import type { OpenStore } from "./OpenStore.ts";

/** What the page showed of the store fills the gaps in what the service says. */
export function mergeDisplay(info: StoreInfo, display: StoreTarget["display"]): StoreInfo {
  if (!display) return info;
  const merged = (key: keyof typeof display & keyof StoreInfo) => info[key]?.trim() || display[key]?.trim() || "";
  return {
    ...info,
    storeName: merged("storeName"),
    platform: merged("platform"),
    site: merged("site"),
    location: merged("location"),
    ip: merged("ip") || undefined,
  };
}

/** For the security check. */
export function buildStoreRuntimePageContext({ session, info }: OpenStore): RuntimePageContext {
  const { storeName: name, platform, site, maskedAccount, currentUser, loginUrl, credentials } = info;
  return {
    env: { id: session.envId, name, platform, site, maskedAccount: maskedAccount ?? "", currentUser },
    openAccount: { targetUrl: loginUrl, hasCredential: Boolean(credentials?.username || credentials?.password) },
  };
}

/** For the extension. */
export function buildStoreAgentUiState({ storeId, info }: OpenStore, browserServerPort: number): StoreAgentUiState {
  const { storeName, platform, ip = "", site, location = "" } = info;
  const title = storeName || storeId;
  const proxyDetails = { storeName: title, platform, ip, location: site || location };
  return { mode: "idle", variant: "store", storeId, browserServerPort, title, subtitle: ip, proxyDetails };
}

/** For analytics, whose catalog takes no empty text. */
export function storeDetailsOf({ storeName, platform, site }: StoreInfo) {
  return { ...(storeName && { store_name: storeName }), ...(platform && { platform }), ...(site && { site }) };
}
