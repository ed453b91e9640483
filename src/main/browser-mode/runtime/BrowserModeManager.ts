import {
  type AppContext,
  DIRECT_RUNTIME_KEY,
  type RuntimeTarget,
  runtimeStoreKey,
  type StoreTarget,
  targetFromStoreId,
} from "@korvane/protocol";
import type { TelemetryEventName, TelemetryEventProperties } from "@korvane/protocol/telemetry";
import type { AppWindow } from "@korvane/shell";
import type { BrowserModeEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import type {
  BrowserModeSnapshot,
  BrowserRuntimeState,
  LaunchTriggerSource,
  RuntimeCloseSource,
} from "#shared/browser-mode/runtimeStates.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { TelemetryService } from "../../telemetry/analytics/createTelemetryClient.ts";
import type { NativeLayer } from "./createNativeLayer.ts";
import type { NativeCdpBrowser } from "./devtools/NativeCdpBrowser.ts";
import { UsageReports } from "./extension/UsageReports.ts";
import { LazyLayer } from "./LazyLayer.ts";
import { LivePages } from "./LivePages.ts";
import { DirectRuntime } from "./lifecycle/DirectRuntime.ts";
import type { LifecycleSurroundings } from "./lifecycle/RuntimeLifecycle.ts";
import { RuntimeStates } from "./lifecycle/RuntimeStates.ts";
import { ProfileClearing } from "./ProfileClearing.ts";
import type { StoreOwner } from "./stores/StoreParts.ts";
import type { StoreRuntimes } from "./stores/StoreRuntimes.ts";

/** "busy" while the agent wants its overlay shown in a browser. */
export type AgentMode = "idle" | "busy";

export interface BrowserModeManagerParts extends LifecycleSurroundings {
  createNativeLayer(): Promise<NativeLayer>;
  createStoreRuntimes(owner: StoreOwner): Promise<StoreRuntimes>;
  fetchCompanyName(): Promise<string | undefined>;
  /** At every launch, so that it runs under the company's latest rules. */
  refreshRouting(): void;
  getAppContext(): AppContext | null;
  getBrowserServerPort(): number;
  /** Tells the extension in that browser. */
  pushAgentMode(storeKey: string, mode: AgentMode): void;
}

/** Owns every browser that we run. Nobody else starts or ends one, and the main window hears of each change. */
export class BrowserModeManager {
  readonly native: LazyLayer<NativeLayer>;
  readonly stores: LazyLayer<StoreRuntimes>;
  readonly profiles: ProfileClearing;
  readonly pages = new LivePages((target) => this.getCdpBrowser(target));
  readonly usage: UsageReports;
  private readonly states: RuntimeStates;
  private readonly direct: DirectRuntime;
  readonly eventListeners = new ListenerSet<[BrowserModeEvent]>();
  private readonly closeListeners = new ListenerSet<[RuntimeTarget]>();
  private window: Pick<AppWindow, "send" | "isDestroyed"> | undefined;
  private telemetry: TelemetryService | undefined;

  constructor(private readonly parts: BrowserModeManagerParts) {
    const { getAppContext, logBrowserMode, now, newId } = parts;
    const broadcast = (event: BrowserModeEvent) => {
      this.send("browser-mode:event", event);
      this.eventListeners.emit(event);
    };
    this.native = new LazyLayer(async () => {
      const layer = await parts.createNativeLayer();
      layer.kernelManager.setEventCallback(broadcast);
      return layer;
    });
    this.states = new RuntimeStates({
      broadcast,
      onDidAcceptLaunch: parts.refreshRouting,
      onWillEnd: (target, ending) => {
        this.pages.forget(runtimeStoreKey(target));
        if (target.kind === "store") this.stores.loaded?.onWillEnd(target.storeId, ending);
      },
      onDidClose: (target) => this.closeListeners.emit(target),
      logBrowserMode,
      now,
      newId,
    });
    this.stores = new LazyLayer(() =>
      parts.createStoreRuntimes({
        states: this.states,
        native: this.native,
        broadcast,
        tellCookieFetchFailed: (storeId) => this.send("browser-mode:cookie:fetch-failed", storeId),
        trackStoreStarted: (properties) => this.track("brower_store_started", properties),
        getAppContext,
        logBrowserMode,
        now,
      }),
    );
    this.profiles = new ProfileClearing(this, getAppContext);
    this.direct = new DirectRuntime({
      states: this.states,
      native: this.native,
      getAppContext,
      fetchCompanyName: parts.fetchCompanyName,
      onDidOpen: ({ elapsedMs, triggerSource }) => {
        this.track("browser_normal_opened", { launch_duration_ms: elapsedMs, trigger_source: triggerSource });
        parts.pushAgentMode(DIRECT_RUNTIME_KEY, "idle");
      },
      logBrowserMode,
    });
    this.usage = new UsageReports({
      hasRuntime: (target) => this.states.has(target),
      getStore: (storeId) => this.stores.loaded?.get(storeId),
      track: (name, properties) => this.track(name, properties),
      sendSummary: (summary) => this.send("browser-mode:usage-summary", summary),
      logBrowserMode,
    });
  }

  setWindow(window: Pick<AppWindow, "send" | "isDestroyed">): void {
    this.window = window;
  }

  setTelemetry(telemetry: TelemetryService): void {
    this.telemetry = telemetry;
  }

  onDidCloseRuntime(listener: (target: RuntimeTarget) => void): () => void {
    return this.closeListeners.add(listener);
  }

  getSnapshot(): BrowserModeSnapshot {
    return { runtimes: this.states.list(), pluginRuns: this.stores.loaded?.pluginRuns.list() ?? [] };
  }

  /** Nothing while the runtime is idle. */
  getStatus(target: RuntimeTarget): BrowserRuntimeState["status"] | undefined {
    return this.states.list().find((state) => runtimeStoreKey(state.target) === runtimeStoreKey(target))?.status;
  }

  getBrowserServerPort(): number {
    return this.parts.getBrowserServerPort();
  }

  /** As its people know it. None for the direct browser. */
  storeNameOf(target: RuntimeTarget): string | undefined {
    const storeName = target.kind === "store" && this.stores.loaded?.get(target.storeId)?.info.storeName;
    return storeName || undefined;
  }

  /** Where its people sign in, which leads on whoever is. */
  startPageOf(target: RuntimeTarget): string | undefined {
    return target.kind === "store" ? this.stores.loaded?.get(target.storeId)?.info.loginUrl : undefined;
  }

  async openRuntime(target: RuntimeTarget, trigger: LaunchTriggerSource = "manual_click"): Promise<void> {
    const opened = target.kind === "store" ? { ...target, ...targetFromStoreId(target.storeId) } : target;
    return opened.kind === "direct"
      ? this.direct.launchDirectNative(opened, trigger)
      : this.launchStoreNative(opened, trigger);
  }

  /** For the agent's tools. Tells whether the runtime was idle, and so had to be launched. */
  async ensureRunning(target: RuntimeTarget): Promise<boolean> {
    if (this.states.has(target)) return false;
    await this.openRuntime(targetFromStoreId(runtimeStoreKey(target)), "agent_auto_open");
    return true;
  }

  async closeRuntime(target: RuntimeTarget, source: RuntimeCloseSource = "user_request"): Promise<void> {
    const key = runtimeStoreKey(target);
    if (key === DIRECT_RUNTIME_KEY) return this.direct.closeDirect(source);
    await this.states.close(target, source, async () => this.stores.loaded?.closeProcess(key));
  }

  /** Refuses launches until the returned function is called. */
  blockLaunches(): () => void {
    return this.states.blockLaunches();
  }

  /** At logout, company switch and shutdown. Waits a few seconds for the stores' cookies and sessions to be given back. */
  async closeAll(): Promise<void> {
    const allowLaunches = this.blockLaunches();
    this.stores.loaded?.outdateGrants();
    const stores = this.states.list().flatMap(({ target }) => (target.kind === "store" ? target : []));
    const closes = [...stores, { kind: "direct" } as const].map((target) =>
      this.closeRuntime(target, "application_shutdown"),
    );
    const outcomes = await Promise.allSettled(closes);
    const launcher = this.native.loaded?.launcher;
    outcomes.push(...(await Promise.allSettled([launcher?.closeAllStores()])));
    await this.stores.loaded?.finishHandBacks();
    launcher?.forgetDownloads();
    allowLaunches();

    const failures = outcomes.flatMap((outcome) => (outcome.status === "rejected" ? [outcome.reason] : []));
    if (failures.length > 0) throw new AggregateError(failures, "Could not confirm that all browser profiles stopped");
    this.stores.loaded?.pluginRuns.clear();
  }

  /** At process exit: kills without waiting, and tells nobody. */
  forceCloseAll(): void {
    this.stores.loaded?.outdateGrants();
    this.native.loaded?.launcher.forceCloseAll();
  }

  async getCdpBrowser(target: RuntimeTarget): Promise<NativeCdpBrowser | null> {
    return this.native.loaded?.launcher.getCdpBrowser(target) ?? null;
  }

  /** Brings its window to the front, if it has one. */
  async focusRuntime(key: string): Promise<void> {
    const launcher = this.native.loaded?.launcher;
    await (key === DIRECT_RUNTIME_KEY ? launcher?.focusDirect() : launcher?.focusStore(key));
  }

  setTargetBusy(target: RuntimeTarget): void {
    this.parts.pushAgentMode(runtimeStoreKey(target), "busy");
  }

  setTargetIdle(target: RuntimeTarget): void {
    if (this.states.has(target)) this.parts.pushAgentMode(runtimeStoreKey(target), "idle");
  }

  /** Accepted before the stores' code is loaded, so that a close meanwhile finds the launch. */
  private async launchStoreNative(target: StoreTarget, trigger: LaunchTriggerSource): Promise<void> {
    const refusal = this.profiles.isUnderWay ? "Browser data is being cleared" : undefined;
    const lifecycle = this.states.acceptLaunch(target, trigger, refusal);
    if (!lifecycle) return;
    this.states.reportLaunchProgress(lifecycle, "requesting-permission");
    const stores = await this.stores.load().catch((error) => {
      lifecycle.logLaunchFailure(error, true);
      this.states.failLaunch(lifecycle, error);
      throw error;
    });
    await stores.launch(lifecycle, target);
  }

  private track<Name extends TelemetryEventName>(name: Name, properties: TelemetryEventProperties<Name>): void {
    this.telemetry?.track("main", { event_name: name, properties });
  }

  /** Without a window the event is dropped, not kept. */
  private send(channel: `browser-mode:${"event" | "cookie:fetch-failed" | "usage-summary"}`, event: unknown): boolean {
    if (!this.window || this.window.isDestroyed()) return false;
    this.window.send(channel, event);
    return true;
  }
}
