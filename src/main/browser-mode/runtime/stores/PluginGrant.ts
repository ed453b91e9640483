import type { PluginAutofillBootstrap } from "@korvane/protocol";
import type { LaunchPlugins } from "../../network/management/launchPlugins.ts";
import type { ManagedBrowserPlugin } from "../../network/plugins/ManagedBrowserPlugin.ts";
import type { NativeLayer } from "../createNativeLayer.ts";
import type { OpenStore } from "./OpenStore.ts";
import type { PluginAutofillInstance, PluginGrants } from "./StoreSignIn.ts";

export interface PluginGrantParts {
  store: OpenStore;
  grants: PluginGrants;
  isCurrent(): boolean;
  getBrowserServerPort(): number;
  now(): number;
}

const RENEWAL_INTERVAL_MS = 240_000;
const EXPIRY_MARGIN_MS = 30_000;

/** A launch's leave to ask for logins: kept fresh in our extension's worker, and revoked as soon as the store closes. */
export class PluginGrant {
  private instance: PluginAutofillInstance;

  constructor(
    private readonly parts: PluginGrantParts,
    { pluginRuleFiles, pluginAutofill }: LaunchPlugins,
    prepared: readonly ManagedBrowserPlugin[],
  ) {
    const { store, grants } = parts;
    const ruleFiles = pluginRuleFiles.filter((file) => prepared.some(({ pluginId }) => pluginId === file.pluginId));
    const plugins = prepared.map(({ pluginId, version, extensionId, displayName }) => {
      const { enabled = false, credentials = null } = pluginAutofill.find((entry) => entry.pluginId === pluginId) ?? {};
      return { pluginId, version, extensionId, displayName, enabled, credentials };
    });
    this.instance = grants.registerInstance({ ...store.scope, ruleFiles, plugins });
    store.onWillClose(() => grants.revokeInstance(store.scope.launchId));
  }

  supplyWorker(launcher: NativeLayer["launcher"]): void {
    const { store } = this.parts;
    // A grant can expire in the computer's sleep, so each wake-up begins a new watch, which supplies the worker at once.
    let stopWatch = () => {};
    launcher.registerConnectionObserver(store.lifecycle.target, (browser) => {
      stopWatch();
      if (!store.signal.aborted) stopWatch = browser.watchPluginAutofillWorker(() => this.bootstrap());
    });
    // After a failure, the worker gets the grant at its next start or with the next renewal.
    const timer = setInterval(() => this.pushRenewed(launcher).catch(() => {}), RENEWAL_INTERVAL_MS).unref();
    store.onWillClose(() => {
      clearInterval(timer);
      stopWatch();
    });
  }

  private async pushRenewed(launcher: NativeLayer["launcher"]): Promise<void> {
    const browser = await launcher.getCdpBrowser(this.parts.store.lifecycle.target);
    if (this.parts.isCurrent() && this.renew()) await browser?.bootstrapPluginAutofill(this.bootstrap());
  }

  private bootstrap(): PluginAutofillBootstrap | null {
    const { isCurrent, getBrowserServerPort, now } = this.parts;
    if (!isCurrent()) return null;
    if (this.instance.expiresAt - now() <= EXPIRY_MARGIN_MS && !this.renew()) return null;
    return { ...this.instance, browserServerPort: getBrowserServerPort() };
  }

  private renew(): boolean {
    const renewed = this.parts.grants.renewInstance(this.parts.store.scope.launchId);
    if (renewed) this.instance = renewed;
    return renewed !== null;
  }
}
