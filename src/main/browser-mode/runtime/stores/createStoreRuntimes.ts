import { join } from "node:path";
import { ManagedPlugins } from "../../network/plugins/ManagedPlugins.ts";
import { createPortSource } from "../../network/proxy/createPortSource.ts";
import { ProxyManager } from "../../network/proxy/ProxyManager.ts";
import type { TrafficLog } from "../../network/traffic-log/TrafficLog.ts";
import { createStoreSignIn } from "../sign-in/createStoreSignIn.ts";
import type { StoreOwner, StoreServices } from "./StoreParts.ts";
import { StoreRuntimes } from "./StoreRuntimes.ts";

export interface StoreRuntimesOptions extends Omit<StoreServices, "plugins" | "proxyManager" | "signIn"> {
  trafficLog: TrafficLog;
  pluginWorkerPath: string;
  extraCaPath: string;
}

/** Makes the services that only stores need. */
export function createStoreRuntimes(owner: StoreOwner, options: StoreRuntimesOptions): StoreRuntimes {
  const { trafficLog, pluginWorkerPath, extraCaPath, ...services } = options;
  const stores: StoreRuntimes = new StoreRuntimes({
    ...owner,
    ...services,
    plugins: new ManagedPlugins({ workerPath: pluginWorkerPath, extraCaPath }),
    proxyManager: new ProxyManager({
      trafficLog,
      extraCaPath,
      logBrowserMode: owner.logBrowserMode,
      nextPort: createPortSource(join(services.userDataPath, "browser-mode", "last-proxy-port.json")),
    }),
    signIn: createStoreSignIn({
      ...owner,
      ...services,
      isScopeCurrent: (scope) => stores.isPluginAutofillScopeCurrent(scope),
    }),
  });
  return stores;
}
