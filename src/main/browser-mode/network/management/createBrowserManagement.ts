import type { AppContext } from "@korvane/protocol";
import type { ServiceSettings } from "@korvane/settings";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import type { MainNetworkLog } from "../request-log/MainNetworkLog.ts";
import { fetchRuntimeBindingSnapshot } from "./assignedStores.ts";
import { type BrowserManagementClientOptions, createBrowserManagementClient } from "./BrowserManagementClient.ts";
import { fetchIdentityProfile } from "./fetchIdentityProfile.ts";
import { fetchStoresList } from "./fetchStoresList.ts";
import { fetchTotpCode } from "./fetchTotpCode.ts";
import { fetchLaunchConfig } from "./LaunchConfig.ts";
import { prepareStoreRuntimeLaunch } from "./prepareStoreRuntimeLaunch.ts";
import {
  heartbeatRuntimeSession,
  logRuntimeAccessEvent,
  type RuntimeAccessEvent,
  releaseRuntimeSession,
} from "./runtimeSessions.ts";
import { browserManagementBaseUrl } from "./serviceHeaders.ts";
import { fetchStoreCookies, uploadStoreCookies } from "./storeCookies.ts";
import {
  createManagedPasskey,
  type PasskeyToStore,
  type PasskeyValiditySnapshot,
  syncPasskeyValiditySnapshot,
} from "./storePasskeys.ts";

/** Somebody looks at the empty page meanwhile. */
const WATCHED_TIMEOUT_MS = 15_000;
/** A browser waits for it, and can do without. */
const NAME_TIMEOUT_MS = 3000;

export interface BrowserManagementParts {
  settings: Pick<ServiceSettings, "business">;
  getFreshAccessToken(forceRefresh?: boolean): Promise<string | null>;
  getAppContext(): AppContext | null;
  mainNetworkLog: MainNetworkLog;
  logBrowserMode: LogBrowserMode;
}

/** Laid over the session's, as `{ getCompanyId }` for a call under the company of a launch. */
type Options = Partial<BrowserManagementClientOptions>;

/** The calls to the browser-management service, made as the signed-in member. */
export type BrowserManagement = ReturnType<typeof createBrowserManagement>;

export function createBrowserManagement(parts: BrowserManagementParts) {
  let ahead = 0;
  const client = (options?: Options) =>
    createBrowserManagementClient({
      baseUrl: browserManagementBaseUrl(parts.settings.business.url),
      fetchImpl: fetch,
      getAccessToken: parts.getFreshAccessToken,
      getCompanyId: () => parts.getAppContext()?.companyId ?? null,
      timeoutMs: 30_000,
      mainNetworkLog: parts.mainNetworkLog,
      logBrowserMode: parts.logBrowserMode,
      now: Date.now,
      noteTime(time) {
        ahead = time - Date.now();
      },
      ...options,
    });

  return {
    /** By the service's clock, which tells when its tokens end. This computer's may be hours off. */
    now: () => Date.now() + ahead,
    /** For the endpoints that their users read themselves. */
    requestJson: client().requestJson,

    fetchCompanyName: async () => (await fetchIdentityProfile(client({ timeoutMs: NAME_TIMEOUT_MS })))?.companyName,
    fetchStoresList: () => fetchStoresList(client({ timeoutMs: WATCHED_TIMEOUT_MS })),
    prepareStoreRuntimeLaunch: (storeId: string, envId?: string, options?: Options) =>
      prepareStoreRuntimeLaunch(client(options), storeId, envId),
    fetchLaunchConfig: (shopId: string, sessionId: string, envId: string, options?: Options) =>
      fetchLaunchConfig(client(options), { shopId, sessionId, envId }),
    heartbeatRuntimeSession: (storeId: string, sessionId: string, options?: Options) =>
      heartbeatRuntimeSession(client(options), storeId, sessionId),
    releaseRuntimeSession: (storeId: string, sessionId: string, options?: Options) =>
      releaseRuntimeSession(client(options), storeId, sessionId),
    fetchRuntimeBindingSnapshot: (storeId: string, envId: string, options?: Options) =>
      fetchRuntimeBindingSnapshot(client(options), storeId, envId),
    logRuntimeAccessEvent: (eventType: "launch" | "close", event: RuntimeAccessEvent, options?: Options) =>
      logRuntimeAccessEvent(client(options), eventType, event),

    fetchStoreCookies: (storeId: string, envId: string, options?: Options) =>
      fetchStoreCookies(client(options), storeId, envId),
    uploadStoreCookies: (storeId: string, envId: string, cookies: readonly object[], options?: Options) =>
      uploadStoreCookies(client(options), storeId, envId, cookies),
    fetchTotpCode: (storeId: string) => fetchTotpCode(client(), storeId),
    createManagedPasskey: (input: PasskeyToStore, options?: Options) => createManagedPasskey(client(options), input),
    syncPasskeyValiditySnapshot: (input: PasskeyValiditySnapshot, options?: Options) =>
      syncPasskeyValiditySnapshot(client(options), input),
  };
}
