import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { delay } from "es-toolkit";
import { backoffMs } from "#shared/backoffMs.ts";
import { errorName } from "#shared/errorName.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { openProcessHealthJournal, type ProcessHealthJournal } from "../../../companion/processHealthJournal.ts";
import {
  RESUME_GRACE_MS,
  type ShutdownReason,
  type WatchdogDatagram,
  type WatchdogHeartbeat,
  type WatchdogLifecycleMessage,
} from "../../../companion/watchdogMessages.ts";
import { countHeartbeats, HEARTBEAT_INTERVAL_MS, type HeartbeatSource, RESTART_BACKOFF } from "./heartbeats.ts";
import { type WatchdogLoss, WatchdogProcess, type WatchdogProcessOptions } from "./WatchdogProcess.ts";

const UNAVAILABLE_AFTER_FAILURES = 5;
const LAST_HEARTBEAT_WAIT = { limitMs: 2000, pollMs: 20 };

export interface DetachedMainWatchdogOptions extends Pick<WatchdogProcessOptions, "executable" | "inheritedEnv"> {
  appPath: string;
  diagnosticsPath: string;
  recoveryDepth: number;
  source: HeartbeatSource;
  getShutdownReason(): ShutdownReason | null;
  /** Once for each row of failed starts. Starting goes on. */
  onUnavailable(details: { consecutiveFailures: number }): void;
  log: Logger;
  spawnProcess?: WatchdogProcessOptions["spawnProcess"];
}

/** The main process's side of the detached watchdog: starts it, feeds it heartbeats, and starts it again when lost. */
export class DetachedMainWatchdog {
  private readonly nextHeartbeat: () => WatchdogHeartbeat;
  private readonly journal: ProcessHealthJournal;
  private watchdog: WatchdogProcess | undefined;
  private status: "new" | "started" | "stopped" = "new";
  private systemSuspended = false;
  private restartAttempt = 0;
  private startupFailureCount = 0;
  private heartbeatTimer: NodeJS.Timeout | undefined;
  private restartTimer: NodeJS.Timeout | undefined;

  constructor(private readonly options: DetachedMainWatchdogOptions) {
    this.nextHeartbeat = countHeartbeats(options.source, options.log);
    this.journal = openProcessHealthJournal(options.diagnosticsPath, "detached");
  }

  start(): void {
    if (this.status !== "new") return;
    this.status = "started";
    this.heartbeatTimer = setInterval(() => void this.publishHeartbeat(), HEARTBEAT_INTERVAL_MS).unref();
    this.launch();
  }

  /** Not part of a normal quit, which the watchdog watches to its end. */
  stop(): void {
    this.status = "stopped";
    clearInterval(this.heartbeatTimer);
    clearTimeout(this.restartTimer);
    this.watchdog?.terminate();
    this.watchdog = undefined;
  }

  /** Never rejects. */
  async publishHeartbeat(): Promise<void> {
    if (!this.watchdog?.isReady || this.systemSuspended) return;
    const snapshot = { ...this.nextHeartbeat(), shutdownReason: this.options.getShutdownReason() };
    const { sequence } = snapshot;
    await this.send({ snapshot }, "[health-watchdog] detached heartbeat delivery failed", { sequence });
  }

  /** Waits a little for a watchdog that is still starting, which would otherwise take an early exit for a crash. */
  async publishLastHeartbeat(): Promise<void> {
    const { limitMs, pollMs } = LAST_HEARTBEAT_WAIT;
    for (let waitedMs = 0; this.watchdog?.isReady === false && waitedMs < limitMs; waitedMs += pollMs) {
      await delay(pollMs);
    }
    await this.publishHeartbeat();
  }

  notifySystemSuspended(): void {
    this.systemSuspended = true;
    this.sendLifecycleMessage({ type: "system-suspended" });
  }

  notifySystemResumed(): void {
    this.systemSuspended = false;
    this.sendLifecycleMessage({ type: "system-resumed", graceMs: RESUME_GRACE_MS });
    void this.publishHeartbeat();
  }

  notifyMainResponsive(sequence: number): void {
    this.sendLifecycleMessage({ type: "main-responsive", sequence });
  }

  private launch(): void {
    const {
      spawnProcess = spawn,
      executable,
      inheritedEnv,
      appPath,
      diagnosticsPath,
      recoveryDepth,
      log,
    } = this.options;
    const token = randomBytes(32).toString("hex");
    try {
      this.watchdog = new WatchdogProcess({
        spawnProcess,
        executable,
        inheritedEnv,
        assignment: { parentPid: process.pid, diagnosticsPath, token, recoveryDepth, appPath },
        onReady: () => {
          this.restartAttempt = 0;
          this.startupFailureCount = 0;
          void this.publishHeartbeat();
        },
        onReadyTimeout: (details) => {
          log.warn("[health-watchdog] detached watchdog start timed out", details);
          this.journal({ type: "watchdog-start-failed", ...details });
        },
        onGone: (loss) => this.replace(loss),
      });
    } catch (error) {
      this.replace({ type: "watchdog-start-failed", errorName: errorName(error) });
    }
  }

  private replace(loss: WatchdogLoss): void {
    const { type, ...details } = loss;
    this.watchdog = undefined;
    this.journal(loss);
    if (type === "watchdog-exited") this.options.log.warn("[health-watchdog] detached watchdog exited", details);
    else this.countStartupFailure(details);
    const waitMs = backoffMs(this.restartAttempt++, RESTART_BACKOFF);
    this.restartTimer = setTimeout(() => this.launch(), waitMs).unref();
  }

  private countStartupFailure(details: object): void {
    const { log, onUnavailable } = this.options;
    log.warn("[health-watchdog] detached watchdog failed to start", details);
    const consecutiveFailures = ++this.startupFailureCount;
    if (consecutiveFailures !== UNAVAILABLE_AFTER_FAILURES) return;
    const message = "[health-watchdog] detached watchdog unavailable after repeated startup failures";
    log.error(message, { consecutiveFailures, ...details });
    onUnavailable({ consecutiveFailures });
  }

  private sendLifecycleMessage(lifecycle: WatchdogLifecycleMessage): void {
    if (!this.watchdog?.isReady) return;
    void this.send({ lifecycle }, "[health-watchdog] detached lifecycle delivery failed", { type: lifecycle.type });
  }

  private async send(datagram: WatchdogDatagram, warning: string, details: object): Promise<void> {
    try {
      await this.watchdog?.send(datagram);
    } catch (error) {
      if (this.status !== "stopped") this.options.log.warn(warning, { ...details, errorName: errorName(error) });
    }
  }
}
