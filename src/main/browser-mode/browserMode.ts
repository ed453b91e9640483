/*
 * Wires the store browsers together and hands them out behind one object. The request log, traffic
 * log, routing, local server, manager and bridge are each built once and shared. The native layer,
 * the store runtimes and the management code are imported dynamically when first asked for, so the
 * callbacks passed around here return promises or read what is already loaded. `initBrowserMode`
 * then starts the server, gives the manager its window and sets off the background work. Launches,
 * closing and power events go through the manager or the layer it loads.
 */
import { randomUUID } from "node:crypto";
import { readdir } from "node:fs/promises";
import type { AppContext } from "@korvane/protocol";
import type { ServiceSettings } from "@korvane/settings";
import type { AppWindow, HelperProcess, Shell } from "@korvane/shell";
import { once } from "es-toolkit";
import type { ErrorReportIdentityUpdate } from "#shared/auth/sessionRecords.ts";
import type { BrowserModeEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";
import { openFile } from "../app/files/openFile.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import type { TelemetryService } from "../telemetry/analytics/createTelemetryClient.ts";
import type { LogBrowserMode } from "../telemetry/log/BrowserConsoleLog.ts";
import { MainNetworkLog } from "./network/request-log/MainNetworkLog.ts";
import { createTrafficRouting } from "./network/routing/createTrafficRouting.ts";
import type { TrafficRoutingService } from "./network/routing/TrafficRoutingService.ts";
import { BrowserServer } from "./network/server/BrowserServer.ts";
import { TrafficLog } from "./network/traffic-log/TrafficLog.ts";
import { registerBrowserModeIpc } from "./registerBrowserModeIpc.ts";
import { BrowserBridge } from "./runtime/agent-tools/BrowserBridge.ts";
import { BrowserModeManager } from "./runtime/BrowserModeManager.ts";
import type { NativeLayerOptions } from "./runtime/createNativeLayer.ts";
import { createExtensionErrorReportIdentitySync } from "./runtime/devtools/extension/createExtensionErrorReportIdentitySync.ts";
import { agentUiStateOf } from "./runtime/extension/agentUiStateOf.ts";
import { resolveUndeliveredCookiesDir } from "./runtime/profile/browserFolders.ts";
import { registerBrowserServerHandlers } from "./runtime/registerBrowserServerHandlers.ts";
import { createManagedPasskeys } from "./runtime/sign-in/passkeys/createManagedPasskeys.ts";

/** What start-up, the session, the agent host, the windows and the shutdown ask of the store browsers. */
export interface BrowserMode {
  /** The channels whose names begin with "browser-mode:". */
  registerBrowserModeIpc(registry: IpcRegistry, getLanguage: () => UiLanguage): void;
  /** For every new main window. */
  initBrowserMode(mainWindow: AppWindow, telemetry: TelemetryService): void;
  /** Rejects when it isn't certain that all have stopped. */
  closeAllBrowserRuntimes(): Promise<void>;
  /** At process exit: kills without waiting. */
  forceCloseAllBrowserRuntimes(): void;
  /** Refuses launches until the returned function is called. */
  blockLaunches(): () => void;
  syncBrowserErrorReportIdentity(update: ErrorReportIdentityUpdate): void;
  /**
   * Empty until the native layer has been loaded; asking doesn't load it.
   */
  getBrowserHealthWatchdogProcesses(): { pid: number; role: string }[];
  /** Answers the helper's requests for a port to the browser tools. */
  attachBrowserBridgeListener(helper: HelperProcess): void;
  browserServer: BrowserServer;
  /**
   * `startSession` empties it when the notification context changes and again at cleanup, so
   * entries of one account or company don't stay for the next.
   */
  trafficLog: TrafficLog;
  /** The requests to the browser-management service. */
  mainNetworkLog: MainNetworkLog;
  /** Hears what the main window hears of the browsers. */
  subscribeEvents(listener: (event: BrowserModeEvent) => void): () => void;
  /**
   * `startSession` sets its context at each change and disposes of it at cleanup.
   */
  trafficRoutingService: TrafficRoutingService;
}

/**
 * Handed over once. What changes while the application runs, such as the context and the token,
 * comes as a function and has to be asked for again at each use.
 */
export interface BrowserModeParts {
  shell: Shell;
  settings: Pick<ServiceSettings, "kernelStore" | "shellWeb" | "business" | "extraCaPath">;
  /** The browsers start with it. */
  env: Record<string, string | undefined>;
  /** The script that unpacks a managed plugin. */
  pluginWorkerPath: string;
  getAppContext(): AppContext | null;
  /** Renewed first if it is about to expire. Null while nobody is signed in. */
  getFreshAccessToken(forceRefresh?: boolean): Promise<string | null>;
  /** The stores' routing pack is asked for from then on. */
  firstWindowLoads: Promise<void>;
  log: Logger;
  logBrowserMode: LogBrowserMode;
}

/**
 * The order of construction matters. `settleEarlierRun` and `catchUpAfterSleep` mention `manager`
 * before it is declared, which works because they are called only after this function has set it.
 * Using it ahead of its constructor would throw.
 */
export function createBrowserMode(parts: BrowserModeParts): BrowserMode {
  const { shell, settings, env, getAppContext, logBrowserMode } = parts;
  const mainNetworkLog = new MainNetworkLog();
  const trafficLog = new TrafficLog();
  /** For whoever asks the services as the signed-in member. */
  const member = { settings, getAppContext, getFreshAccessToken: parts.getFreshAccessToken, logBrowserMode };
  const trafficRoutingService = createTrafficRouting({ ...member, firstWindowLoads: parts.firstWindowLoads });
  // Created outside the native layer because an identity update may come before that layer is
  // loaded. The layer receives this same object, so both sides work on one state.
  const identitySync = createExtensionErrorReportIdentitySync();
  // Passed on as a function, so the module isn't imported until somebody needs it. The import is
  // cached by the module system, but `createBrowserManagement` runs again at each call; the shared
  // `mainNetworkLog` keeps the requests in one list.
  const loadManagement = async () => {
    const { createBrowserManagement } = await import("./network/management/createBrowserManagement.ts");
    return createBrowserManagement({ ...member, mainNetworkLog });
  };
  const browserServer = new BrowserServer({ ...member, shell, loadManagement, now: Date.now });
  // A function rather than a number, since the server is started only by `initBrowserMode` and has
  // no settled port while this object is being built.
  const getBrowserServerPort = () => browserServer.actualPort;
  // `once` keeps the promise, so the settling of an earlier run and the creation of the store
  // runtimes wait for the same pass, whichever asks first. A rejection is kept too and reaches
  // both.
  const endLeftBehind = once(async () => {
    const { endLeftBehindBrowsers } = await import("./runtime/launcher/processes/endLeftBehindBrowsers.ts");
    await endLeftBehindBrowsers(shell.app.path("userData"), { platform: shell.platform, env, logBrowserMode });
  });
  /** What an earlier run was killed over, or couldn't deliver. */
  const settleEarlierRun = once(async () => {
    // Holds back only this path: a store that is opened earlier starts `endLeftBehind` itself,
    // through `createStoreRuntimes`.
    await parts.firstWindowLoads;
    await endLeftBehind();
    // A folder that can't be read, as when it was never made, counts as having nothing to deliver.
    const undelivered = await readdir(resolveUndeliveredCookiesDir(shell.app.path("userData"))).catch(() => []);
    // The store runtimes are loaded only if files are waiting; otherwise a start without any store
    // open would load them for nothing.
    if (undelivered.length > 0) await (await manager.stores.load()).cookies.deliverKept();
  });
  // Neither refresh is awaited. `loaded?.` leaves the stores alone if none were loaded before the
  // sleep, as there are no proxy tokens to renew then.
  function catchUpAfterSleep(): void {
    void trafficRoutingService.refresh();
    void manager.stores.loaded?.refreshProxyTokens();
  }
  const manager = new BrowserModeManager({
    createNativeLayer: () => loadNativeLayer(parts, identitySync, browserServer, catchUpAfterSleep),
    async createStoreRuntimes(owner) {
      // Has to finish before the runtimes exist: a later pass could meet browsers that they have
      // started.
      await endLeftBehind();
      const { createStoreRuntimes } = await import("./runtime/stores/createStoreRuntimes.ts");
      return createStoreRuntimes(owner, {
        management: await loadManagement(),
        browserServer,
        trafficRoutingService,
        trafficLog,
        secureStorage: shell.secureStorage,
        userDataPath: shell.app.path("userData"),
        pluginWorkerPath: parts.pluginWorkerPath,
        extraCaPath: settings.extraCaPath,
        // Tests of the whole application can't wait half a minute for each round.
        heartbeatIntervalMs: (!shell.app.isPackaged && Number(env.KORVANE_STORE_HEARTBEAT_MS)) || undefined,
      });
    },
    fetchCompanyName: async () => (await loadManagement()).fetchCompanyName(),
    // Not awaited, so a slow routing service doesn't hold up the launch that asks for it.
    refreshRouting: () => void trafficRoutingService.refresh("browser-launch"),
    getAppContext,
    getBrowserServerPort,
    // The state is derived from the store's runtime, or from `undefined` if the stores aren't
    // loaded or don't know the key. `mode` comes after the spread so that the given one wins over
    // any in the derived state.
    pushAgentMode(key, mode): void {
      const state = agentUiStateOf(key, manager.stores.loaded?.get(key), getBrowserServerPort());
      browserServer.pushState(key, { ...state, mode });
    },
    logBrowserMode,
    now: Date.now,
    newId: randomUUID,
  });
  registerBrowserServerHandlers(
    browserServer,
    manager,
    createManagedPasskeys(manager, { loadManagement, logBrowserMode }),
  );
  // Fetched at each call, so the bridge works with the current list rather than one from start-up.
  const listStores = async () => (await loadManagement()).fetchStoresList();
  const bridge = new BrowserBridge(manager, () => shell.processes.createChannel(), listStores);
  return {
    subscribeEvents: (listener) => manager.eventListeners.add(listener),
    mainNetworkLog,
    trafficLog,
    trafficRoutingService,
    browserServer,
    registerBrowserModeIpc: (registry, getLanguage) =>
      registerBrowserModeIpc(registry, {
        manager,
        browserServer,
        loadManagement,
        // The language is asked for at each opening, so a change of language counts without
        // registering the channels again.
        openFile: (path) => openFile(shell, path, getLanguage()),
      }),
    // Returns without waiting; failures of the server, the settling and the prewarming are logged
    // and don't stop the window. With a second window, the window and telemetry are handed over
    // anew, while `settleEarlierRun` gives back its first promise.
    initBrowserMode(mainWindow, telemetry) {
      browserServer
        .start(shell.app.path("resources"))
        .catch((error) => logBrowserMode("error", "[browser-server] failed to start", summarizeError(error)));
      manager.setWindow(mainWindow);
      manager.setTelemetry(telemetry);
      settleEarlierRun().catch((error) =>
        logBrowserMode("warn", "[browser-mode] failed to settle an earlier run", summarizeError(error)),
      );
      // Only a release has a kernel of its own to unpack ahead of the first launch.
      if (!shell.app.isPackaged) return;
      // In a packaged application this loads the native layer ahead of any launch, which also
      // registers the power listeners in `loadNativeLayer`.
      manager.native
        .load()
        .then(({ kernelManager }) => kernelManager.prepareOnAppStart())
        .catch((error) => logBrowserMode("error", "[browser-mode] kernel prewarm failed:", summarizeError(error)));
    },
    closeAllBrowserRuntimes: () => manager.closeAll(),
    forceCloseAllBrowserRuntimes: () => manager.forceCloseAll(),
    blockLaunches: () => manager.blockLaunches(),
    syncBrowserErrorReportIdentity: (update) => void identitySync.sync(update),
    getBrowserHealthWatchdogProcesses: () => manager.native.loaded?.launcher.getHealthWatchdogProcesses() ?? [],
    attachBrowserBridgeListener: (helper) => bridge.attachBrowserBridgeListener(helper),
  };
}

/**
 * Builds the native layer and ties it to the computer's sleep. Each run adds two power listeners
 * that stay for the life of the process, so it must run only once per process.
 */
async function loadNativeLayer(
  { shell, settings, env, log, logBrowserMode }: BrowserModeParts,
  identitySync: NativeLayerOptions["identitySync"],
  browserServer: BrowserServer,
  onResume: () => void,
) {
  const { createNativeLayer } = await import("./runtime/createNativeLayer.ts");
  const { app, power, platform } = shell;
  const layer = await createNativeLayer({
    kernelStore: settings.kernelStore,
    shellWeb: settings.shellWeb,
    identitySync,
    getBrowserServerPort: () => browserServer.actualPort,
    browserKeys: browserServer.keys,
    userDataDir: app.path("userData"),
    resourcesPath: app.path("resources"),
    appDir: app.path("app"),
    isPackaged: app.isPackaged,
    platform,
    arch: process.arch,
    // A copy, since the kernel manager writes to it.
    env: { ...env },
    fetch,
    now: Date.now,
    log,
    logBrowserMode,
  });
  power.on("suspend", () => {
    layer.launcher.suspendNativeRuntimeMonitors();
    logBrowserMode("log", "[browser-mode] system suspended; native runtime monitors paused");
  });
  // The monitors reconnect in the background, and `onResume` doesn't wait for them: routing and
  // proxy tokens may have gone stale during the sleep and are refreshed straight away.
  power.on("resume", () => {
    logBrowserMode("log", "[browser-mode] system resumed; reconnecting native runtime monitors");
    void layer.launcher.reconnectNativeRuntimeMonitors();
    onResume();
  });
  return layer;
}
