import type { AppContext, DirectTarget } from "@korvane/protocol";
import type { LaunchTriggerSource, RuntimeCloseSource } from "#shared/browser-mode/runtimeStates.ts";
import { errorName } from "#shared/errorName.ts";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import type { NativeLayer } from "../createNativeLayer.ts";
import type { LazyLayer } from "../LazyLayer.ts";
import type { NativeCloseCause } from "../launcher/NativeRuntime.ts";
import { ensureKernel, failAs } from "./launchSteps.ts";
import type { RuntimeLifecycle } from "./RuntimeLifecycle.ts";
import type { RuntimeStates } from "./RuntimeStates.ts";

export interface DirectRuntimeParts {
  states: RuntimeStates;
  native: LazyLayer<NativeLayer>;
  getAppContext(): AppContext | null;
  /** For a launch that doesn't name it, such as the agent's. */
  fetchCompanyName(): Promise<string | undefined>;
  onDidOpen(lifecycle: RuntimeLifecycle): void;
  logBrowserMode: LogBrowserMode;
}

const DIRECT = { kind: "direct" } as const;

/** The plain browser: one profile, and no store, proxy or session behind it. */
export class DirectRuntime {
  /** A launch that was overtaken ends the process that it started before the next launch starts its own. */
  private readonly processStarts = new SerialQueue();
  /** The launcher has one direct process, which belongs to the launch that last asked for it. */
  private processOwner: RuntimeLifecycle | undefined;

  constructor(private readonly parts: DirectRuntimeParts) {}

  /** Resolves when the browser runs, when it wasn't idle, and when a close has overtaken the launch. */
  async launchDirectNative(target: DirectTarget, trigger: LaunchTriggerSource): Promise<void> {
    const { states, native, fetchCompanyName } = this.parts;
    const lifecycle = states.acceptLaunch(DIRECT, trigger);
    if (!lifecycle) return;
    try {
      states.reportLaunchProgress(lifecycle, "checking-browser-kernel");
      const [companyName] = await Promise.all([target.companyName ?? fetchCompanyName(), ensureKernel(native)]);
      await this.processStarts.run(DIRECT.kind, () => this.startProcess(lifecycle, { ...target, companyName }));
    } catch (error) {
      if (!states.isLaunchActive(lifecycle)) return lifecycle.logOvertaken(error);
      lifecycle.logLaunchFailure(error, await this.cleanUp(lifecycle));
      states.failLaunch(lifecycle, error);
      throw error;
    }
  }

  closeDirect(source: RuntimeCloseSource): Promise<void> {
    return this.parts.states.close(DIRECT, source, () => this.closeProcess());
  }

  private async startProcess(lifecycle: RuntimeLifecycle, target: DirectTarget): Promise<void> {
    const { states, native, getAppContext, onDidOpen } = this.parts;
    const { launcher } = await native.load();
    if (!states.isLaunchActive(lifecycle)) return lifecycle.logLaunchCancelled();
    states.reportLaunchProgress(lifecycle, "launching-browser");
    const context = getAppContext();
    const options = {
      lifecycleId: lifecycle.lifecycleId,
      url: target.url,
      isBehind: lifecycle.isByAgent,
      companyName: target.companyName,
      accountId: target.accountId ?? context?.accountId ?? "dev-account",
      companyId: target.companyId ?? context?.companyId ?? "dev-company",
    };
    this.processOwner = lifecycle;
    await launcher
      .launchDirect(options, (cause) => this.onDirectClosed(cause))
      .catch(failAs("BROWSER_LAUNCH_FAILED", "contextRuntimeManager.launchDirect"));
    if (!states.isLaunchActive(lifecycle)) {
      await this.closeProcess();
      return lifecycle.logLaunchCancelled();
    }
    states.completeLaunch(lifecycle);
    onDidOpen(lifecycle);
  }

  private onDirectClosed(cause: NativeCloseCause | undefined): void {
    if (!this.processOwner) return;
    if (cause === "last_window_closed") this.processOwner.closeSource = "native_window_closed";
    this.parts.states.onClosed(this.processOwner);
  }

  /** Tells whether it succeeded. */
  private async cleanUp({ lifecycleId }: RuntimeLifecycle): Promise<boolean> {
    try {
      await this.closeProcess();
      return true;
    } catch (error) {
      const message = "[browser-mode] failed to clean up direct runtime after launch failure";
      this.parts.logBrowserMode("warn", message, { lifecycleId, runtimeKind: "direct", errorName: errorName(error) });
      return false;
    }
  }

  private async closeProcess(): Promise<void> {
    await this.parts.native.loaded?.launcher.closeDirect();
  }
}
