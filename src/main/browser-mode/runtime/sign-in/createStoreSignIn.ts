import { type PluginAutofillScope, targetFromStoreId } from "@korvane/protocol";
import type { StoreParts } from "../stores/StoreParts.ts";
import type { StoreSignIn } from "../stores/StoreSignIn.ts";
import { loadAutofillRulePack } from "./login/loadAutofillRulePack.ts";
import { NativeAutofill } from "./login/NativeAutofill.ts";
import { noteLoginPage } from "./login/noteLoginPage.ts";
import { resolveAutofillRuleQuery } from "./login/resolveAutofillRuleQuery.ts";
import { PluginAutofillService } from "./plugins/PluginAutofillService.ts";

export interface StoreSignInParts
  extends Pick<StoreParts, "management" | "browserServer" | "now" | "native" | "logBrowserMode"> {
  isScopeCurrent(scope: PluginAutofillScope): boolean;
}

export function createStoreSignIn(parts: StoreSignInParts): StoreSignIn {
  const { management, native, logBrowserMode, isScopeCurrent } = parts;
  const getBrowser = async (storeId: string) => native.loaded?.launcher.getCdpBrowser(targetFromStoreId(storeId));
  const grants = new PluginAutofillService({ now: parts.now, isScopeCurrent, getBrowser });
  parts.browserServer.register({ pluginAutofill: grants });
  return {
    grants,
    async loadRulePack({ info }) {
      const query = resolveAutofillRuleQuery(info);
      return query && loadAutofillRulePack({ requestJson: management.requestJson, logBrowserMode }, query);
    },
    observePages(store) {
      const autofill = new NativeAutofill({
        store,
        isCurrent: () => isScopeCurrent(store.scope),
        getBrowser: () => getBrowser(store.storeId),
        fetchTotpCode: () => management.fetchTotpCode(store.storeId),
        logBrowserMode,
      });
      return (page) => {
        void noteLoginPage(store, page, async (script) =>
          (await getBrowser(store.storeId))?.evaluateQuietly(page.pageId, script, { timeoutMs: 30_000 }),
        );
        autofill.schedule(page);
      };
    },
  };
}
