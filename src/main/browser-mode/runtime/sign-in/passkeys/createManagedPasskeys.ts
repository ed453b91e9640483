import { targetFromStoreId } from "@korvane/protocol";
import type { BrowserModeManager } from "../../BrowserModeManager.ts";
import { ManagedPasskeys } from "./ManagedPasskeys.ts";
import type { PasskeyParts } from "./PasskeyParts.ts";

export function createManagedPasskeys(
  { native, stores }: BrowserModeManager,
  parts: Pick<PasskeyParts, "loadManagement" | "logBrowserMode">,
): ManagedPasskeys {
  return new ManagedPasskeys({
    ...parts,
    getBrowser: async (storeKey) => native.loaded?.launcher.getCdpBrowser(targetFromStoreId(storeKey)),
    getStore(storeKey) {
      const store = stores.loaded?.get(storeKey);
      return store && stores.loaded?.isPluginAutofillScopeCurrent(store.scope) ? store : undefined;
    },
  });
}
