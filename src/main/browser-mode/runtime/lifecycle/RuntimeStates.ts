import { type RuntimeTarget, runtimeStoreKey, targetFromStoreId } from "@korvane/protocol";
import { BrowserModeError } from "#shared/browser-mode/BrowserModeError.ts";
import type { BrowserModeEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import type {
  BrowserRuntimeState,
  LaunchStage,
  LaunchTriggerSource,
  RuntimeCloseSource,
} from "#shared/browser-mode/runtimeStates.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { type LifecycleSurroundings, RuntimeLifecycle } from "./RuntimeLifecycle.ts";

export type RuntimeEnding = "closed" | "launch-failed";

export interface RuntimeStatesParts extends LifecycleSurroundings {
  broadcast(event: BrowserModeEvent): void;
  onDidAcceptLaunch(): void;
  /** The runtime is idle, and the pages are about to hear it. */
  onWillEnd(target: RuntimeTarget, ending: RuntimeEnding): void;
  /** After the pages have been told. A launch that failed doesn't count. */
  onDidClose(target: RuntimeTarget): void;
}

interface Runtime extends Omit<BrowserRuntimeState, "target"> {
  lifecycle: RuntimeLifecycle;
  /** Until the launch completes or a close overtakes it. */
  isLaunchActive: boolean;
}

/**
 * Which browsers aren't idle, and the steps between their states, which are the same for every kind. A lifecycle is
 * its launch's token: what an earlier launch still does or hears never touches a later one.
 */
export class RuntimeStates {
  private readonly runtimes = new Map<string, Runtime>();
  private readonly launchBlocks = new Set<object>();

  constructor(private readonly parts: RuntimeStatesParts) {}

  has(target: RuntimeTarget): boolean {
    return this.runtimes.has(runtimeStoreKey(target));
  }

  list(): BrowserRuntimeState[] {
    return [...this.runtimes.values()].map(({ status, lifecycle, port }) => ({
      target: lifecycle.target,
      status,
      ...(port && { port }),
    }));
  }

  blockLaunches(): () => void {
    const block = {};
    this.launchBlocks.add(block);
    return () => void this.launchBlocks.delete(block);
  }

  areLaunchesBlocked(): boolean {
    return this.launchBlocks.size > 0;
  }

  /** Nothing for a runtime that isn't idle: such a request is ignored, not queued. */
  acceptLaunch(
    target: RuntimeTarget,
    triggerSource: LaunchTriggerSource,
    ownRefusal?: string,
  ): RuntimeLifecycle | undefined {
    const refusal = this.areLaunchesBlocked() ? "Browser runtimes are being closed" : ownRefusal;
    if (refusal) {
      const details = { runtimeKind: target.kind, triggerSource, rejectionCause: "launches_blocked" };
      this.parts.logBrowserMode("warn", "[browser-lifecycle] launch rejected", details);
      throw new BrowserModeError("BROWSER_LAUNCH_FAILED", refusal);
    }
    const key = runtimeStoreKey(target);
    const present = this.runtimes.get(key)?.lifecycle;
    if (present) {
      present.log("log", "duplicate launch ignored", { triggerSource, rejectionCause: "runtime_already_active" });
      return undefined;
    }
    const lifecycle = new RuntimeLifecycle(targetFromStoreId(key), triggerSource, this.parts);
    this.runtimes.set(key, { status: "launching", lifecycle, isLaunchActive: true });
    this.parts.broadcast({ type: "runtime:launching", target: lifecycle.target, triggerSource });
    lifecycle.log("log", "launch requested", { triggerSource });
    this.parts.onDidAcceptLaunch();
    return lifecycle;
  }

  isLaunchActive(lifecycle: RuntimeLifecycle): boolean {
    return this.runtimeOf(lifecycle)?.isLaunchActive ?? false;
  }

  reportLaunchProgress(lifecycle: RuntimeLifecycle, stage: LaunchStage): void {
    lifecycle.enterStage(stage);
    this.parts.broadcast({ type: "runtime:progress", target: lifecycle.target, stage });
  }

  completeLaunch(lifecycle: RuntimeLifecycle, port?: number): void {
    const { target } = lifecycle;
    this.runtimes.set(runtimeStoreKey(target), { status: "running", lifecycle, isLaunchActive: false, port });
    this.parts.broadcast({ type: "runtime:running", target, ...(port && { port }) });
    lifecycle.completeLaunchStages();
  }

  markClosing(lifecycle: RuntimeLifecycle, port?: number): void {
    const { target } = lifecycle;
    if (!this.runtimeOf(lifecycle)) return;
    this.runtimes.set(runtimeStoreKey(target), { status: "closing", lifecycle, isLaunchActive: false, port });
    this.parts.broadcast({ type: "runtime:closing", target });
  }

  failLaunch(lifecycle: RuntimeLifecycle, error: unknown): void {
    const { target } = lifecycle;
    // The failure's clean-up took a while, in which a later launch may have begun.
    if (this.has(target) && !this.runtimeOf(lifecycle)) return;
    const errorCode = error instanceof BrowserModeError ? error.errorCode : "BROWSER_LAUNCH_FAILED";
    this.runtimes.delete(runtimeStoreKey(target));
    this.parts.onWillEnd(target, "launch-failed");
    this.parts.broadcast({ type: "runtime:closed", target, errorCode, message: errorMessage(error) });
  }

  /** When `closeNative` fails, the runtime stays until its process ends. */
  async close(target: RuntimeTarget, closeSource: RuntimeCloseSource, closeNative: () => Promise<void>): Promise<void> {
    const { logBrowserMode, now } = this.parts;
    const runtime = this.runtimes.get(runtimeStoreKey(target));
    const startedAt = now();
    const request = { lifecycleId: runtime?.lifecycle.lifecycleId, runtimeKind: target.kind, closeSource };
    const runtimeStatus = runtime?.status ?? "absent";
    logBrowserMode("log", "[browser-lifecycle] close requested", { ...request, runtimeStatus });
    if (runtime) {
      runtime.lifecycle.closeSource = closeSource;
      runtime.isLaunchActive = false;
      if (runtime.status !== "launching") this.markClosing(runtime.lifecycle, runtime.port);
    }
    try {
      await closeNative();
    } catch (error) {
      const failure = { ...request, durationMs: now() - startedAt, ...summarizeError(error) };
      logBrowserMode("error", "[browser-lifecycle] close request failed", failure);
      throw error;
    }
    if (runtime) this.onClosed(runtime.lifecycle);
    logBrowserMode("log", "[browser-lifecycle] close request completed", { ...request, durationMs: now() - startedAt });
  }

  /** Both the end of the process and the one who asked for it lead here; the first counts. */
  onClosed(lifecycle: RuntimeLifecycle): void {
    if (!this.runtimeOf(lifecycle)) return;
    const { target, closeSource, closeReason } = lifecycle;
    const backendClose = target.kind === "store" && { backendCloseReason: closeReason ?? "none" };
    lifecycle.log("log", "runtime closed", { closeSource, ...backendClose });
    this.runtimes.delete(runtimeStoreKey(target));
    this.parts.onWillEnd(target, "closed");
    this.parts.broadcast({ type: "runtime:closed", target, ...(closeReason && { closeReason }) });
    this.parts.onDidClose(target);
  }

  private runtimeOf(lifecycle: RuntimeLifecycle): Runtime | undefined {
    const runtime = this.runtimes.get(runtimeStoreKey(lifecycle.target));
    return runtime?.lifecycle === lifecycle ? runtime : undefined;
  }
}
