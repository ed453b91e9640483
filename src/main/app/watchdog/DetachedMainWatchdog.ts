/*
 * Launches the detached watchdog, sends it heartbeats and lifecycle messages, and launches another
 * when one is lost. `launch` makes a `WatchdogProcess`, whose `onReady` resets the counters and
 * sends the first heartbeat. Each loss, whether a throw at the launch, an exit before ready or one
 * after it, goes through `replace`, which journals it and schedules the restart. Failed starts are
 * counted in a row, and a watchdog that gets ready ends the row.
 */
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { delay } from "es-toolkit";
import { errorName } from "#shared/errorName.ts";
import { openProcessHealthJournal } from "../../../companion/processHealthJournal.ts";
import type {
  ShutdownReason,
  WatchdogDatagram,
  WatchdogHeartbeat,
  WatchdogLifecycleMessage,
} from "../../../companion/watchdogMessages.ts";
import { type WatchdogLoss, WatchdogProcess, type WatchdogProcessOptions } from "./WatchdogProcess.ts";
import { WatcherHost, type WatcherHostOptions } from "./WatcherHost.ts";

const UNAVAILABLE_AFTER_FAILURES = 5;
/**
 * Allows at most 100 polls, 2000 / 20, before the last heartbeat is tried regardless.
 */
const LAST_HEARTBEAT_WAIT = { limitMs: 2000, pollMs: 20 };

export interface DetachedMainWatchdogOptions
  extends WatcherHostOptions,
    Pick<WatchdogProcessOptions, "executable" | "inheritedEnv"> {
  appPath: string;
  recoveryDepth: number;
  getShutdownReason(): ShutdownReason | null;
  /** Once for each row of failed starts. Starting goes on. */
  onUnavailable(details: { consecutiveFailures: number }): void;
  spawnProcess?: WatchdogProcessOptions["spawnProcess"];
}

/** Hosts the detached watchdog: this executable once more, which outlives us and gets its heartbeats as datagrams. */
export class DetachedMainWatchdog extends WatcherHost<DetachedMainWatchdogOptions> {
  private readonly journal = openProcessHealthJournal(this.options.diagnosticsPath, "detached");
  private watchdog: WatchdogProcess | undefined;
  private startupFailureCount = 0;

  /** Waits a little for a watchdog that is still starting, which would otherwise take an early exit for a crash. */
  async publishLastHeartbeat(): Promise<void> {
    const { limitMs, pollMs } = LAST_HEARTBEAT_WAIT;
    // Compared with `false` on purpose: with no watchdog the value is undefined and the loop ends
    // at once, as there is nothing to wait for.
    for (let waitedMs = 0; this.watchdog?.isReady === false && waitedMs < limitMs; waitedMs += pollMs) {
      await delay(pollMs);
    }
    await this.publishHeartbeat();
  }

  notifyMainResponsive(sequence: number): void {
    this.sendLifecycleMessage({ type: "main-responsive", sequence });
  }

  protected launch(): void {
    const {
      spawnProcess = spawn,
      executable,
      inheritedEnv,
      appPath,
      diagnosticsPath,
      recoveryDepth,
      log,
    } = this.options;
    // Drawn anew for each launch: 32 bytes, written as 64 hex digits. `WatchdogProcess` puts it
    // into each datagram it sends.
    const token = randomBytes(32).toString("hex");
    try {
      this.watchdog = new WatchdogProcess({
        spawnProcess,
        executable,
        inheritedEnv,
        assignment: { parentPid: process.pid, diagnosticsPath, token, recoveryDepth, appPath },
        onReady: () => {
          // Reset only here, since a process that was spawned may still fail before it is ready.
          this.restartAttempt = 0;
          this.startupFailureCount = 0;
          void this.publishHeartbeat();
        },
        onReadyTimeout: (details) => {
          log.warn("[health-watchdog] detached watchdog start timed out", details);
          // Only recorded here. The process is then killed, and its exit brings `onGone`, where
          // the failure is counted and the restart scheduled.
          this.journal({ type: "watchdog-start-failed", ...details });
        },
        onGone: (loss) => this.replace(loss),
      });
    } catch (error) {
      // A constructor that throws never calls `onGone`, so the loss is handed on by hand.
      this.replace({ type: "watchdog-start-failed", errorName: errorName(error) });
    }
  }

  protected dismiss(): void {
    // `terminate` retires the process before killing it, so its exit doesn't reach `replace` and
    // start another.
    this.watchdog?.terminate();
    this.watchdog = undefined;
  }

  protected isListening(): boolean {
    return this.watchdog?.isReady === true;
  }

  protected sendHeartbeat(heartbeat: WatchdogHeartbeat): Promise<void> {
    // The shutdown reason is read for each heartbeat, so a quit shows in the next one sent.
    const snapshot = { ...heartbeat, shutdownReason: this.options.getShutdownReason() };
    const { sequence } = heartbeat;
    return this.send({ snapshot }, "[health-watchdog] detached heartbeat delivery failed", { sequence });
  }

  protected sendLifecycleMessage(lifecycle: WatchdogLifecycleMessage): void {
    // Lifecycle messages aren't queued: one that comes before the watchdog is ready is dropped.
    if (!this.isListening()) return;
    void this.send({ lifecycle }, "[health-watchdog] detached lifecycle delivery failed", { type: lifecycle.type });
  }

  private replace(loss: WatchdogLoss): void {
    const { type, ...details } = loss;
    this.watchdog = undefined;
    this.journal(loss);
    // An exit after ready isn't a failed start and leaves the count alone.
    if (type === "watchdog-exited") this.options.log.warn("[health-watchdog] detached watchdog exited", details);
    else this.countStartupFailure(details);
    this.scheduleRestart();
  }

  private countStartupFailure(details: object): void {
    const { log, onUnavailable } = this.options;
    log.warn("[health-watchdog] detached watchdog failed to start", details);
    const consecutiveFailures = ++this.startupFailureCount;
    // Equality reports a row once: failures 1 to 4 and 6 onwards stop here, the fifth goes on.
    // After a reset, a new row can be reported again.
    if (consecutiveFailures !== UNAVAILABLE_AFTER_FAILURES) return;
    const message = "[health-watchdog] detached watchdog unavailable after repeated startup failures";
    log.error(message, { consecutiveFailures, ...details });
    onUnavailable({ consecutiveFailures });
  }

  private async send(datagram: WatchdogDatagram, warning: string, details: object): Promise<void> {
    try {
      await this.watchdog?.send(datagram);
    } catch (error) {
      // Errors end here, so callers may leave the promise unawaited. Once the host is stopped, a
      // failed send isn't worth a warning.
      if (this.status !== "stopped") this.options.log.warn(warning, { ...details, errorName: errorName(error) });
    }
  }
}
