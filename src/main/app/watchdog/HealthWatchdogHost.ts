import { check, keepingRecord, positiveInteger, taggedBy } from "@korvane/protocol";
import type { HelperProcess, Processes } from "@korvane/shell";
import * as z from "zod";
import { backoffMs } from "#shared/backoffMs.ts";
import { errorName } from "#shared/errorName.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { observerVariables } from "../../../companion/watchdogLaunch.ts";
import {
  RESUME_GRACE_MS,
  type WatchdogHeartbeat,
  type WatchdogLifecycleMessage,
} from "../../../companion/watchdogMessages.ts";
import { countHeartbeats, HEARTBEAT_INTERVAL_MS, type HeartbeatSource, RESTART_BACKOFF } from "./heartbeats.ts";

export const HEALTH_WATCHDOG_SERVICE_NAME = "korvane-health-watchdog";
const KILL_AFTER_STOP_MS = 1000;

const ObserverEvent = taggedBy("type", [
  keepingRecord({ type: z.literal("main-unresponsive") }),
  keepingRecord({ type: z.literal("main-responsive"), sequence: positiveInteger }),
]);
export type ObserverEvent = z.infer<typeof ObserverEvent>;

export interface HealthWatchdogHostOptions {
  processes: Pick<Processes, "fork">;
  entryPath: string;
  diagnosticsPath: string;
  source: HeartbeatSource;
  /** False keeps a lost observer from being replaced. */
  shouldRun(): boolean;
  onObserverEvent(event: ObserverEvent): void;
  log: Logger;
}

/** The main process's side of the observer: starts it, feeds it heartbeats, and replaces it when it is lost. */
export class HealthWatchdogHost {
  private readonly nextHeartbeat: () => WatchdogHeartbeat;
  private observer: HelperProcess | undefined;
  private status: "new" | "started" | "stopped" = "new";
  private systemSuspended = false;
  private restartAttempt = 0;
  private heartbeatTimer: NodeJS.Timeout | undefined;
  private restartTimer: NodeJS.Timeout | undefined;

  constructor(private readonly options: HealthWatchdogHostOptions) {
    this.nextHeartbeat = countHeartbeats(options.source, options.log);
  }

  start(): void {
    if (this.status !== "new") return;
    this.status = "started";
    this.heartbeatTimer = setInterval(() => this.publishHeartbeat(), HEARTBEAT_INTERVAL_MS).unref();
    this.launchObserver();
  }

  /** Not part of a normal quit, which the observer watches to its end. */
  stop(): void {
    const { observer } = this;
    this.sendLifecycleMessage({ type: "stop" });
    this.status = "stopped";
    this.observer = undefined;
    clearInterval(this.heartbeatTimer);
    clearTimeout(this.restartTimer);
    if (observer) setTimeout(() => observer.kill(), KILL_AFTER_STOP_MS).unref();
  }

  publishHeartbeat(): void {
    if (!this.observer || this.systemSuspended) return;
    const heartbeat = this.nextHeartbeat();
    this.post(heartbeat, "[health-watchdog] heartbeat delivery failed", { sequence: heartbeat.sequence });
  }

  notifySystemSuspended(): void {
    this.systemSuspended = true;
    this.sendLifecycleMessage({ type: "system-suspended" });
  }

  notifySystemResumed(): void {
    this.systemSuspended = false;
    this.sendLifecycleMessage({ type: "system-resumed", graceMs: RESUME_GRACE_MS });
    this.publishHeartbeat();
  }

  private launchObserver(): void {
    const { processes, entryPath, diagnosticsPath, shouldRun, log } = this.options;
    if (!shouldRun()) return;
    try {
      const env = observerVariables(process.pid, diagnosticsPath);
      const observer = processes.fork(entryPath, { serviceName: HEALTH_WATCHDOG_SERVICE_NAME, env, output: "inherit" });
      observer.on("message", (message) => this.receive(message));
      observer.on("exit", (code) => this.onExit(observer, code));
      this.observer = observer;
      this.publishHeartbeat();
    } catch (error) {
      log.warn("[health-watchdog] observer could not start", { errorName: errorName(error) });
      this.scheduleRestart();
    }
  }

  private receive(message: unknown): void {
    const { log, onObserverEvent } = this.options;
    const event = check(ObserverEvent, message);
    if (!event.ok) return;
    if (event.value.type === "main-unresponsive") log.error("[health-watchdog] main process unresponsive", event.value);
    else log.warn("[health-watchdog] main process recovered", event.value);
    onObserverEvent(event.value);
  }

  private onExit(observer: HelperProcess, code: number): void {
    if (observer !== this.observer) return;
    this.observer = undefined;
    this.options.log.warn("[health-watchdog] observer process exited", { code });
    this.scheduleRestart();
  }

  private scheduleRestart(): void {
    const waitMs = backoffMs(this.restartAttempt++, RESTART_BACKOFF);
    this.restartTimer = setTimeout(() => this.launchObserver(), waitMs).unref();
  }

  private sendLifecycleMessage(message: WatchdogLifecycleMessage): void {
    this.post(message, "[health-watchdog] lifecycle delivery failed", { type: message.type });
  }

  private post(message: WatchdogHeartbeat | WatchdogLifecycleMessage, warning: string, details: object): void {
    try {
      this.observer?.postMessage(message);
    } catch (error) {
      this.options.log.warn(warning, { ...details, errorName: errorName(error) });
    }
  }
}
