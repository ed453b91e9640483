import type { BrowserServer } from "../../network/server/BrowserServer.ts";
import type { OpenStore } from "./OpenStore.ts";
import { buildStoreRuntimePageContext } from "./storeDescriptions.ts";

/** The login goes as soon as the store closes; the policy holds for as long as its browser can navigate. */
export function registerWithBrowserServer(server: BrowserServer, store: OpenStore, allowedDomains: Set<string>): void {
  const { storeId, info, session } = store;
  server.registerAutofillConfigProvider(storeId, () => ({
    credentials: info.credentials ?? null,
    rulePack: store.rulePack,
    loginUrl: info.loginUrl ?? null,
    platform: info.platform || null,
  }));
  store.onWillClose(() => server.unregisterAutofillConfigProvider(storeId));

  server.registerRuntimePageContext(storeId, buildStoreRuntimePageContext(store));
  server.registerEnvId(storeId, session.envId);
  server.registerNavigationPolicy(storeId, allowedDomains);
  store.onDidEnd(() => {
    server.unregisterRuntimePageContext(storeId);
    server.unregisterEnvId(storeId);
    server.unregisterNavigationPolicy(storeId);
    server.clearState(storeId);
  });
}
