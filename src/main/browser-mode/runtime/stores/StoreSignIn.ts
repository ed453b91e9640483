import type {
  AutofillRulePack,
  PluginAutofillBootstrap,
  PluginAutofillRuleFile,
  PluginAutofillScope,
} from "@korvane/protocol";
import type { PluginAutofillSetting } from "../../network/management/launchPlugins.ts";
import type { ManagedBrowserPlugin } from "../../network/plugins/ManagedBrowserPlugin.ts";
import type { PageObserver } from "../launcher/hooks/PageHooks.ts";
import type { OpenStore } from "./OpenStore.ts";

/** What lets our extension ask for a launch's logins. */
export type PluginAutofillInstance = Omit<PluginAutofillBootstrap, "browserServerPort">;

export interface PluginAutofillRegistration extends PluginAutofillScope {
  ruleFiles: PluginAutofillRuleFile[];
  plugins: (Pick<ManagedBrowserPlugin, "version" | "extensionId" | "displayName"> & PluginAutofillSetting)[];
}

export interface PluginGrants {
  registerInstance(registration: PluginAutofillRegistration): PluginAutofillInstance;
  /** Null for a grant that has been revoked. */
  renewInstance(launchId: string): PluginAutofillInstance | null;
  revokeInstance(launchId: string): void;
}

/** Where a launch calls on what signs a store in without typing. */
export interface StoreSignIn {
  /** Without it no launch has a grant, and the extension gets no login. */
  grants?: PluginGrants;
  /** The rules of the store's login pages. A failure counts as none. */
  loadRulePack(store: OpenStore): Promise<AutofillRulePack | null>;
  /** Once for each launch. Timers and authenticators end through the store's `onWillClose` and `onDidEnd`. */
  observePages(store: OpenStore): PageObserver;
}
