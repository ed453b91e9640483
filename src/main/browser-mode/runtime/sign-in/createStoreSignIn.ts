import type { PluginAutofillScope } from "@korvane/protocol";
import type { StoreParts } from "../stores/StoreParts.ts";
import type { StoreSignIn } from "../stores/StoreSignIn.ts";
import { loadAutofillRulePack } from "./login/loadAutofillRulePack.ts";
import { NativeAutofill } from "./login/NativeAutofill.ts";
import { resolveAutofillRuleQuery } from "./login/resolveAutofillRuleQuery.ts";

export interface StoreSignInParts extends Pick<StoreParts, "management" | "native" | "logBrowserMode"> {
  isScopeCurrent(scope: PluginAutofillScope): boolean;
}

export function createStoreSignIn(parts: StoreSignInParts): StoreSignIn {
  const { management, native, logBrowserMode, isScopeCurrent } = parts;
  return {
    async loadRulePack({ info }) {
      const query = resolveAutofillRuleQuery(info);
      return query && loadAutofillRulePack({ requestJson: management.requestJson, logBrowserMode }, query);
    },
    observePages(store) {
      const autofill = new NativeAutofill({
        store,
        isCurrent: () => isScopeCurrent(store.scope),
        getBrowser: async () => native.loaded?.launcher.getCdpBrowser(store.lifecycle.target),
        fetchTotpCode: () => management.fetchTotpCode(store.storeId),
        logBrowserMode,
      });
      return (page) => autofill.schedule(page);
    },
  };
}
