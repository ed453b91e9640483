import type { StoreTarget } from "@korvane/protocol";
import { browserModeErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import type { LaunchStage } from "#shared/browser-mode/runtimeStates.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { LaunchConfig } from "../../network/management/LaunchConfig.ts";
import type { NativeLayer } from "../createNativeLayer.ts";
import type { NativeStoreLaunchOptions } from "../launcher/attemptStoreLaunch.ts";
import { LaunchGivenUpError } from "../launcher/LaunchGivenUpError.ts";
import type { NativeCloseCause } from "../launcher/NativeRuntime.ts";
import { ensureKernel, failAs } from "../lifecycle/launchSteps.ts";
import type { CookieDecisions } from "./cookies/CookieDecisions.ts";
import type { StoreCookies } from "./cookies/StoreCookies.ts";
import type { OpenStore } from "./OpenStore.ts";
import { PluginGrant } from "./PluginGrant.ts";
import type { PluginRuns } from "./PluginRuns.ts";
import { registerWithBrowserServer } from "./registerWithBrowserServer.ts";
import type { StoreParts } from "./StoreParts.ts";
import { buildStoreAgentUiState, buildStoreRuntimePageContext, storeDetailsOf } from "./storeDescriptions.ts";

export interface StoreLaunchContext {
  store: OpenStore;
  config: LaunchConfig;
  display: StoreTarget["display"];
  pluginRuns: PluginRuns;
  cookies: StoreCookies;
  cookieDecisions: CookieDecisions;
  isGrantCurrent(): boolean;
  startHeartbeat(): void;
}

type Launcher = NativeLayer["launcher"];

/**
 * Takes a store that has its runtime session to "running". After every wait it checks that it is still wanted, and
 * otherwise throws: the close that overtook it has given back what it had taken, and it takes nothing more.
 */
export class StoreLaunch {
  /** Once the proxy runs. */
  localProxyPort: number | undefined;
  private readonly store: OpenStore;

  constructor(
    private readonly parts: StoreParts,
    private readonly context: StoreLaunchContext,
  ) {
    this.store = context.store;
  }

  async run(): Promise<void> {
    const { parts, store, context } = this;
    const prepared = await this.preparePlugins();
    this.check();
    const managedPluginPaths = prepared.map(({ path }) => path);
    store.onDidEnd(parts.plugins.acquirePluginPathLeases(managedPluginPaths));
    const grant = this.registerGrant(prepared.map(({ plugin }) => plugin));

    await this.syncBrowserData();
    const localProxyPort = await this.startTunnel();
    this.localProxyPort = localProxyPort;
    this.enter("checking-browser-kernel");
    const { launcher } = await ensureKernel(parts.native);

    this.enter("launching-browser");
    await this.startProcess(launcher, {
      localProxyPort,
      managedPluginPaths,
      chooseCookies: (own) => store.cookies?.choose(own),
    });
    this.check();
    await launcher.registerNativePageObserver(store.lifecycle.target, parts.signIn.observePages(store));
    this.check();
    grant?.supplyWorker(launcher);
    const loadedIds = await this.findLoaded(
      launcher,
      prepared.map(({ plugin }) => plugin.extensionId),
    );
    this.check();

    context.startHeartbeat();
    parts.states.completeLaunch(store.lifecycle, localProxyPort);
    context.pluginRuns.complete(store.storeId, loadedIds);
    this.announce();
  }

  private isActive(): boolean {
    return this.parts.states.isLaunchActive(this.store.lifecycle);
  }

  private check(): void {
    if (!this.isActive()) throw new LaunchGivenUpError("LAUNCH_OVERTAKEN");
  }

  private enter(stage: LaunchStage): void {
    this.check();
    this.parts.states.reportLaunchProgress(this.store.lifecycle, stage);
  }

  /** A plugin that fails is told in the run, and the store opens without it. */
  private async preparePlugins() {
    const { plugins, browserServer, userDataPath } = this.parts;
    const { config, pluginRuns, store } = this.context;
    const { storeId, scope, signal } = store;
    this.check();
    browserServer.registerManagedPluginRunProvider(storeId, () => pluginRuns.get(storeId));
    store.onWillClose(() => browserServer.unregisterManagedPluginRunProvider(storeId));
    pluginRuns.begin(store, config);

    this.enter("preparing-browser-plugins");
    const results = await plugins.prepareManagedPlugins(config.resolvedPlugins, {
      userDataPath,
      launchId: scope.launchId,
      signal,
      onProgress: ({ pluginId }, status, code) => {
        if (this.isActive()) pluginRuns.update(storeId, pluginId, { status, code });
      },
    });
    this.check();
    for (const result of results) {
      const code = result.status === "failed" ? result.code : undefined;
      const failure = code === "BROWSER_PLUGIN_PREPARE_TIMEOUT" ? "timed_out" : "failed";
      pluginRuns.update(storeId, result.plugin.pluginId, { status: code ? failure : "load_requested", code });
    }
    return results.filter((result) => result.status === "prepared");
  }

  private registerGrant(prepared: LaunchConfig["resolvedPlugins"]): PluginGrant | undefined {
    const { signIn, browserServer, now } = this.parts;
    const { store, config, isGrantCurrent: isCurrent } = this.context;
    const getBrowserServerPort = () => browserServer.actualPort;
    const { grants } = signIn;
    return grants && new PluginGrant({ store, grants, isCurrent, getBrowserServerPort, now }, config, prepared);
  }

  private async syncBrowserData() {
    const { management, signIn, browserServer, logBrowserMode } = this.parts;
    const { store, config } = this.context;
    const { storeId, session, info } = store;
    const { envId } = session;
    this.enter("syncing-browser-data");
    session.bindingSnapshot = await management.fetchRuntimeBindingSnapshot(storeId, envId).catch((error) => {
      const details = { storeId, envId, error: errorMessage(error), ...summarizeError(error) };
      logBrowserMode("warn", "[browser-mode] fetch runtime binding snapshot failed during launch", details);
      return null;
    });
    this.check();
    store.rulePack = await signIn.loadRulePack(store).catch(() => null);
    this.check();
    registerWithBrowserServer(browserServer, store, config.allowedDomains);
    const hasCurrentUser = Boolean(info.currentUser.name);
    logBrowserMode("log", "[browser-mode] self-check context registered", { storeId, hasCurrentUser });
    return this.fetchCookiesWithDialog();
  }

  private async fetchCookiesWithDialog(): Promise<void> {
    const { states, tellCookieFetchFailed } = this.parts;
    const { storeId, lifecycle, signal } = this.store;
    const { cookies } = this.context;
    try {
      return await cookies.fetch(this.store);
    } catch {
      // The service's client has logged why.
      this.check();
      const decision = this.context.cookieDecisions.wait(storeId, signal);
      tellCookieFetchFailed(storeId);
      if ((await decision) === "cancel" && this.isActive()) states.onClosed(lifecycle);
      return cookies.begin(this.store);
    }
  }

  private async startTunnel(): Promise<number> {
    const { proxyManager, trafficRoutingService: routing, getAppContext } = this.parts;
    const { popEndpoint, token, companyId } = this.context.config;
    const { storeId, lifecycle } = this.store;
    this.enter("starting-secure-tunnel");
    const signedIn = getAppContext();
    const scope = signedIn?.companyId === companyId ? routing.getScope(signedIn.accountId, companyId) : null;
    this.store.onWillClose(() => proxyManager.stop(storeId, lifecycle.closeSource));
    return proxyManager
      .start(storeId, { ...popEndpoint, token }, () => routing.getSnapshot(scope), {
        lifecycleId: lifecycle.lifecycleId,
      })
      .catch(failAs("PROXY_START_FAILED", "proxyManager.start"));
  }

  private async startProcess(
    launcher: Launcher,
    gathered: Pick<NativeStoreLaunchOptions, "localProxyPort" | "managedPluginPaths" | "chooseCookies">,
  ) {
    const { store, config, display } = this.context;
    const { storeId, lifecycle, info } = store;
    const options: NativeStoreLaunchOptions = {
      ...gathered,
      lifecycleId: lifecycle.lifecycleId,
      storeId,
      companyId: config.companyId,
      companyName: info.companyName ?? display?.companyName,
      fingerprint: config.fingerprint,
      exitIp: info.ip,
      loginUrl: info.loginUrl,
      isBehind: lifecycle.isByAgent,
      runtimePageContext: buildStoreRuntimePageContext(store),
      isLaunchCurrent: () => this.isActive(),
    };
    // A start that fails ends its process before it says why. Taken for a close, that end would hide the reason.
    let heldExit: (() => void) | undefined;
    let isStarting = true;
    const onClosed = (cause?: NativeCloseCause) => {
      if (isStarting) heldExit = () => this.onProcessEnded(cause);
      else this.onProcessEnded(cause);
    };
    try {
      return await launcher.launchStore(options, onClosed, (cookies) => this.context.cookies.keep(store, cookies));
    } catch (error) {
      if (!this.isActive() || browserModeErrorCode(error) === "LAUNCH_OVERTAKEN") throw error;
      heldExit = undefined;
      return failAs("BROWSER_LAUNCH_FAILED", "contextRuntimeManager.launchStore")(error);
    } finally {
      isStarting = false;
      heldExit?.();
    }
  }

  private onProcessEnded(cause: NativeCloseCause | undefined): void {
    const { lifecycle } = this.store;
    if (cause === "last_window_closed") lifecycle.closeSource = "native_window_closed";
    this.parts.states.onClosed(lifecycle);
  }

  /** What can't be confirmed counts as unverified, and the store runs all the same. */
  private async findLoaded(launcher: Launcher, extensionIds: string[]): Promise<string[]> {
    const { lifecycle, signal } = this.store;
    if (extensionIds.length === 0) return [];
    const statuses = await launcher
      .getCdpBrowser(lifecycle.target)
      .then((browser) => browser?.observeManagedExtensions(extensionIds, { signal }))
      .catch(() => undefined);
    return statuses?.filter(({ status }) => status === "loaded").map(({ extensionId }) => extensionId) ?? [];
  }

  private announce(): void {
    const { management, browserServer, trackStoreStarted, now } = this.parts;
    const { storeId, session, info, lifecycle, underItsCompany } = this.store;
    const { sessionId, envId } = session;
    const startedAt = new Date(now()).toISOString();
    session.startedAt = startedAt;
    const event = { runtimeSessionId: sessionId, shopId: storeId, envId, startedAt, endedAt: startedAt };
    void management.logRuntimeAccessEvent("launch", event, underItsCompany);
    trackStoreStarted({
      store_id: storeId,
      ...storeDetailsOf(info),
      env_id: envId,
      session_id: sessionId,
      launch_duration_ms: lifecycle.elapsedMs,
      trigger_source: lifecycle.triggerSource,
    });
    browserServer.pushState(storeId, buildStoreAgentUiState(this.store, browserServer.actualPort));
  }
}
