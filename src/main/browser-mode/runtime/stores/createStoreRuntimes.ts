import { join } from "node:path";
import type { SecureStorage } from "@korvane/shell";
import { ManagedPlugins } from "../../network/plugins/ManagedPlugins.ts";
import { createPortSource } from "../../network/proxy/createPortSource.ts";
import { ProxyManager } from "../../network/proxy/ProxyManager.ts";
import type { TrafficLog } from "../../network/traffic-log/TrafficLog.ts";
import { resolveUndeliveredCookiesDir } from "../profile/browserFolders.ts";
import { createStoreSignIn } from "../sign-in/createStoreSignIn.ts";
import { createCookieFolder } from "./cookies/createCookieFolder.ts";
import type { StoreOwner, StoreServices } from "./StoreParts.ts";
import { StoreRuntimes } from "./StoreRuntimes.ts";

export interface StoreRuntimesOptions
  extends Omit<StoreServices, "plugins" | "proxyManager" | "signIn" | "unsentCookies"> {
  secureStorage: SecureStorage;
  trafficLog: TrafficLog;
  pluginWorkerPath: string;
  extraCaPath: string;
}

/** Makes the services that only stores need. */
export function createStoreRuntimes(owner: StoreOwner, options: StoreRuntimesOptions): StoreRuntimes {
  const { management, browserServer, userDataPath, secureStorage, trafficLog, pluginWorkerPath, extraCaPath } = options;
  const { native, logBrowserMode, now } = owner;
  const stores: StoreRuntimes = new StoreRuntimes({
    ...owner,
    management,
    browserServer,
    trafficRoutingService: options.trafficRoutingService,
    userDataPath,
    heartbeatIntervalMs: options.heartbeatIntervalMs,
    unsentCookies: createCookieFolder(resolveUndeliveredCookiesDir(userDataPath), { secureStorage, logBrowserMode }),
    plugins: new ManagedPlugins({ workerPath: pluginWorkerPath, extraCaPath }),
    proxyManager: new ProxyManager({
      trafficLog,
      extraCaPath,
      logBrowserMode,
      nextPort: createPortSource(join(userDataPath, "browser-mode", "last-proxy-port.json")),
      renewToken: (storeId) => stores.replaceProxyToken(storeId),
    }),
    signIn: createStoreSignIn({
      native,
      management,
      browserServer,
      logBrowserMode,
      now,
      isScopeCurrent: (scope) => stores.isPluginAutofillScopeCurrent(scope),
    }),
  });
  return stores;
}
