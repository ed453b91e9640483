import { errorName } from "#shared/errorName.ts";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import type { NativeCdpBrowser, NativeCdpBrowserOptions } from "../devtools/NativeCdpBrowser.ts";
import type { DownloadObserver } from "../devtools/pages/installDownloadObserver.ts";
import type { NativeRuntimeMonitorOptions } from "../devtools/targets/NativeRuntimeMonitor.ts";
import type { KernelProcess } from "./processes/KernelProcess.ts";
import { forceKillNativeProcess, killNativeProcess } from "./processes/killNativeProcess.ts";
import type { ProfileProcesses } from "./processes/ProfileProcesses.ts";
import type { SystemProcesses } from "./processes/SystemProcesses.ts";
import { RuntimeConnection } from "./RuntimeConnection.ts";
import type { RuntimeLog } from "./RuntimeLog.ts";

export type NativeCloseCause = "last_window_closed";
export type OnRuntimeClosed = (closeCause?: NativeCloseCause) => void;

export interface NativeRuntimeParts {
  kind: "direct";
  process: KernelProcess;
  profile: ProfileProcesses;
  downloadDir: string;
  system: SystemProcesses;
  browserOptions: NativeCdpBrowserOptions;
  downloadObserver: DownloadObserver;
  /** Called once, when the process has ended for whatever reason. */
  onClosed: OnRuntimeClosed;
  log: RuntimeLog;
  now(): number;
}

const CLOSE_COMMAND_MS = 750;
const GRACEFUL_EXIT_MS = 2500;
const FINAL_EXIT_MS = 500;

/** One browser, from the moment its process runs until that has ended. */
export class NativeRuntime {
  readonly connection: RuntimeConnection;
  private closing: Promise<void> | undefined;
  private closeCause: NativeCloseCause | undefined;
  private isLastPageGone = false;

  constructor(readonly parts: NativeRuntimeParts) {
    const { process, profile } = parts;
    const { profileDir } = profile;
    this.connection = new RuntimeConnection({ ...parts, profileDir, gone: process.gone, pageHooks: this.pageHooks() });
    process.gone.addEventListener("abort", () => this.handleExit());
  }

  /** Asks the browser to quit, then makes it. Fails when the process outlives that. */
  close(): Promise<void> {
    if (this.closing) this.parts.log("log", "[browser-lifecycle] duplicate native close joined existing operation");
    this.closing ??= this.endProcess().finally(() => {
      this.closing = undefined;
    });
    return this.closing;
  }

  /** Synchronous, for the moment in which our own process ends. */
  forceKill(): void {
    this.parts.process.closeCrashGuard();
    forceKillNativeProcess(this.parts);
  }

  private pageHooks(): NativeRuntimeMonitorOptions {
    const { log } = this.parts;
    return {
      onPageAvailable: () => {
        this.isLastPageGone = false;
      },
      onLastPageClosing: () => {
        this.isLastPageGone = true;
      },
      onLastBrowserWindowClosed: () => {
        this.closeCause = "last_window_closed";
        log("log", "[native-cdp] final native browser window closed; closing runtime", { closeCause: this.closeCause });
        return this.close();
      },
      onCallbackError: (error, callback) =>
        log("warn", "[native-cdp] runtime monitor callback failed", { callback, errorName: errorName(error) }),
    };
  }

  private async endProcess(): Promise<void> {
    const { process, log, now } = this.parts;
    const startedAt = now();
    const browser = this.connection.current();
    log("log", "[browser-lifecycle] native close requested", { hasCdpConnection: Boolean(browser) });
    try {
      this.connection.stopMonitor();
      if (browser) void this.requestClose(browser);
      const forcedTermination = !(await process.waitForExit(GRACEFUL_EXIT_MS));
      if (forcedTermination) await this.escalate();
      const details = { durationMs: now() - startedAt, forcedTermination, ...process.exitStatus() };
      log("log", "[browser-lifecycle] native close completed", details);
    } catch (error) {
      const details = { durationMs: now() - startedAt, errorName: errorName(error) };
      log("error", "[browser-lifecycle] native close failed", details);
      throw error;
    } finally {
      this.connection.disconnect();
      process.closeCrashGuard();
    }
  }

  /** A browser that was only just started is asked as soon as it listens, which spares it the signals. */
  private async requestClose(connection: NativeCdpBrowser | Promise<NativeCdpBrowser>): Promise<void> {
    const { log, now } = this.parts;
    const browser = await raceWithTimeout(async () => connection, GRACEFUL_EXIT_MS);
    if (!browser) return;
    const startedAt = now();
    const commandOutcome = await browser.requestClose(CLOSE_COMMAND_MS).then(
      () => "completed",
      (error) => (Object(error).code === "CDP_COMMAND_TIMEOUT" ? "timed_out" : "failed"),
    );
    const commandCompleted = commandOutcome === "completed";
    const details = { durationMs: now() - startedAt, commandCompleted, commandOutcome };
    log(commandCompleted ? "log" : "warn", "[browser-lifecycle] CDP close command result", details);
  }

  private async escalate(): Promise<void> {
    const { process, log } = this.parts;
    const gracefulWaitMs = GRACEFUL_EXIT_MS;
    log("warn", "[browser-lifecycle] graceful close timed out; escalating process termination", { gracefulWaitMs });
    await killNativeProcess(this.parts);
    if (await process.waitForExit(FINAL_EXIT_MS)) return;
    log("error", "[browser-lifecycle] native process did not exit after termination", { forcedTermination: true });
    throw new Error("Native browser process did not exit");
  }

  private handleExit(): void {
    const { process, log, onClosed } = this.parts;
    const status = process.exitStatus();
    const expected = Boolean(this.closing);
    log(status.exitCode ? "warn" : "log", "[browser-lifecycle] native process exited", { ...status, expected });
    log("log", "[browser-lifecycle] native runtime exit cleanup started", { expected });
    // On a desktop the browser ends by itself with its last window, sooner than the monitor can be sure of that.
    if (this.isLastPageGone && !expected && status.exitCode === 0) this.closeCause = "last_window_closed";
    this.connection.disconnect();
    process.closeCrashGuard();
    onClosed(this.closeCause);
  }
}
