import {
  type AppContext,
  DIRECT_RUNTIME_KEY,
  type RuntimeTarget,
  runtimeStoreKey,
  targetFromStoreId,
} from "@korvane/protocol";
import type { TelemetryEventName, TelemetryEventProperties } from "@korvane/protocol/telemetry";
import type { AppWindow } from "@korvane/shell";
import { BrowserModeError } from "#shared/browser-mode/BrowserModeError.ts";
import type { BrowserModeEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import type {
  BrowserModeSnapshot,
  LaunchTriggerSource,
  RuntimeCloseSource,
} from "#shared/browser-mode/runtimeStates.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { TelemetryService } from "../../telemetry/analytics/createTelemetryClient.ts";
import type { NativeLayer } from "./createNativeLayer.ts";
import type { NativeCdpBrowser } from "./devtools/NativeCdpBrowser.ts";
import { LazyNativeLayer } from "./LazyNativeLayer.ts";
import { LivePages } from "./LivePages.ts";
import { DirectRuntime } from "./lifecycle/DirectRuntime.ts";
import type { LifecycleSurroundings } from "./lifecycle/RuntimeLifecycle.ts";
import { RuntimeStates } from "./lifecycle/RuntimeStates.ts";

/** "busy" while the agent wants its overlay shown in a browser. */
export type AgentMode = "idle" | "busy";

export interface BrowserModeManagerParts extends LifecycleSurroundings {
  createNativeLayer(): Promise<NativeLayer>;
  getAppContext(): AppContext | null;
  /** Tells the extension in that browser. */
  pushAgentMode(storeKey: string, mode: AgentMode): void;
}

/** Owns every browser that we run. Nobody else starts or ends one, and the main window hears of each change. */
export class BrowserModeManager {
  readonly native: LazyNativeLayer;
  readonly pages = new LivePages((target) => this.getCdpBrowser(target));
  readonly activePageRegistry = this.pages.activePageRegistry;
  private readonly states: RuntimeStates;
  private readonly direct: DirectRuntime;
  private readonly closeListeners = new ListenerSet<[RuntimeTarget]>();
  private window: Pick<AppWindow, "send" | "isDestroyed"> | undefined;
  private telemetry: TelemetryService | undefined;

  constructor(private readonly parts: BrowserModeManagerParts) {
    const broadcast = (event: BrowserModeEvent) => this.broadcast(event);
    this.native = new LazyNativeLayer(async () => {
      const layer = await parts.createNativeLayer();
      layer.kernelManager.setEventCallback(broadcast);
      return layer;
    });
    this.states = new RuntimeStates({
      ...parts,
      broadcast,
      onDidClose: (target) => {
        this.pages.forget(runtimeStoreKey(target));
        this.closeListeners.emit(target);
      },
    });
    this.direct = new DirectRuntime({
      ...parts,
      states: this.states,
      native: this.native,
      onDidOpen: ({ elapsedMs, triggerSource }) =>
        this.track("browser_normal_opened", { launch_duration_ms: elapsedMs, trigger_source: triggerSource }),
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
    return { runtimes: this.states.list(), pluginRuns: [] };
  }

  async openRuntime(target: RuntimeTarget, trigger: LaunchTriggerSource = "manual_click"): Promise<void> {
    const opened = target.kind === "store" ? { ...target, ...targetFromStoreId(target.storeId) } : target;
    return opened.kind === "direct" ? this.direct.launchDirectNative(opened, trigger) : launchStoreNative();
  }

  /** For the agent's tools. Tells whether the runtime was idle, and so had to be launched. */
  async ensureRunning(target: RuntimeTarget): Promise<boolean> {
    if (this.states.has(target)) return false;
    await this.openRuntime(targetFromStoreId(runtimeStoreKey(target)), "agent_auto_open");
    return true;
  }

  async closeRuntime(target: RuntimeTarget, source: RuntimeCloseSource = "user_request"): Promise<void> {
    if (targetFromStoreId(runtimeStoreKey(target)).kind === "direct") await this.direct.closeDirect(source);
  }

  /** Refuses launches until the returned function is called. */
  blockLaunches(): () => void {
    return this.states.blockLaunches();
  }

  /** At logout, company switch and shutdown. */
  async closeAll(): Promise<void> {
    const allowLaunches = this.blockLaunches();
    try {
      await this.direct.closeDirect("application_shutdown");
    } catch (error) {
      throw new AggregateError([error], "Could not confirm that all browser profiles stopped");
    } finally {
      this.native.loaded?.launcher.forgetDownloads();
      allowLaunches();
    }
  }

  /** At process exit: kills without waiting, and tells nobody. */
  forceCloseAll(): void {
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
    this.parts.pushAgentMode(runtimeStoreKey(target), "idle");
  }

  reportAiActionTriggered(target: RuntimeTarget, tool: string, durationMs: number): void {
    this.track("browser_ai_action_triggered", {
      tool_name: tool,
      browser_variant: target.kind,
      ...(target.kind === "store" && { store_id: target.storeId }),
      duration_ms: durationMs,
    });
  }

  private track<Name extends TelemetryEventName>(name: Name, properties: TelemetryEventProperties<Name>): void {
    this.telemetry?.track("main", { event_name: name, properties });
  }

  /** Without a window the event is dropped, not kept. */
  private broadcast(event: BrowserModeEvent): void {
    if (this.window && !this.window.isDestroyed()) this.window.send("browser-mode:event", event);
  }
}

/** Store browsers aren't built yet. They start here, and their closing joins `closeRuntime` and `closeAll`. */
function launchStoreNative(): never {
  throw new BrowserModeError("BROWSER_LAUNCH_FAILED", "Store browsers are not available in this version");
}
