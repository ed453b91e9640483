import type { RuntimeTarget } from "@korvane/protocol";
import { browserModeErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import type {
  BackendCloseReason,
  LaunchStage,
  LaunchTriggerSource,
  RuntimeCloseSource,
} from "#shared/browser-mode/runtimeStates.ts";
import { errorName } from "#shared/errorName.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import { wasLaunchGivenUp } from "../launcher/LaunchGivenUpError.ts";

export interface LifecycleSurroundings {
  logBrowserMode: LogBrowserMode;
  now(): number;
  newId(): string;
}

/** One life of a browser, from the request to launch it to its end, as the log tells it. */
export class RuntimeLifecycle {
  readonly lifecycleId: string;
  /** Stays as it is when nobody asked for the end. */
  closeSource: RuntimeCloseSource = "process_exit";
  /** Only when the service ended the store. */
  closeReason: BackendCloseReason | undefined;
  readonly requestedAt: number;
  private stage: { name: LaunchStage; startedAt: number } | undefined;

  constructor(
    readonly target: RuntimeTarget,
    readonly triggerSource: LaunchTriggerSource,
    private readonly surroundings: LifecycleSurroundings,
  ) {
    this.lifecycleId = surroundings.newId();
    this.requestedAt = surroundings.now();
  }

  get isByAgent(): boolean {
    return this.triggerSource === "agent_auto_open";
  }

  get elapsedMs(): number {
    return Math.max(0, this.surroundings.now() - this.requestedAt);
  }

  enterStage(stage: LaunchStage): void {
    this.completeStage();
    this.stage = { name: stage, startedAt: this.surroundings.now() };
    this.log("log", "launch stage started", { stage });
  }

  completeLaunchStages(): void {
    this.completeStage();
    this.log("log", "runtime ready", { durationMs: this.elapsedMs });
  }

  logLaunchCancelled(): void {
    this.log("log", "launch cancelled", { ...this.standing(), cancellationCause: "launch_cancelled" });
  }

  logLaunchFailure(error: unknown, cleanupSucceeded: boolean): void {
    const errorCode = browserModeErrorCode(error) ?? "BROWSER_LAUNCH_FAILED";
    this.log("error", "launch failed", {
      ...this.standing(),
      errorCode,
      errorName: errorName(error),
      cleanupSucceeded,
    });
  }

  /** For a launch that failed after a close had overtaken it. */
  logOvertaken(error: unknown): void {
    if (wasLaunchGivenUp(error)) this.logLaunchCancelled();
    else this.logLaunchFailure(error, true);
  }

  log(level: "log" | "warn" | "error", message: string, details: object): void {
    const ids = { lifecycleId: this.lifecycleId, runtimeKind: this.target.kind };
    this.surroundings.logBrowserMode(level, `[browser-lifecycle] ${message}`, { ...ids, ...details });
  }

  private standing() {
    const { triggerSource, stage, elapsedMs } = this;
    return { triggerSource, failureStage: stage?.name ?? "unknown", durationMs: elapsedMs };
  }

  private completeStage(): void {
    if (!this.stage) return;
    const { name, startedAt } = this.stage;
    this.log("log", "launch stage completed", { stage: name, durationMs: this.surroundings.now() - startedAt });
    this.stage = undefined;
  }
}
