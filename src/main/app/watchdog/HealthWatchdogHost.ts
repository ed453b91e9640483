/*
 * Forks the observer, posts heartbeats and lifecycle messages to it, and passes on the events it
 * sends back. `launch` publishes a heartbeat as soon as the process is forked, without waiting for
 * a sign that it is ready. A fork that throws or an observer that exits leads to a scheduled
 * restart, while `dismiss` forgets the observer first, so that its exit leads to none.
 */
import { check, keepingRecord, positiveInteger, taggedBy, z } from "@korvane/protocol";
import type { HelperProcess, Processes } from "@korvane/shell";
import { errorName } from "#shared/errorName.ts";
import { observerVariables } from "../../../companion/watchdogLaunch.ts";
import type { WatchdogHeartbeat, WatchdogLifecycleMessage } from "../../../companion/watchdogMessages.ts";
import { WatcherHost, type WatcherHostOptions } from "./WatcherHost.ts";

export const HEALTH_WATCHDOG_SERVICE_NAME = "korvane-health-watchdog";
/**
 * Time the observer has to end by itself after the stop message, before it is killed.
 */
const KILL_AFTER_STOP_MS = 1000;

/**
 * The messages accepted from the observer. Anything else, such as a `main-responsive` with
 * sequence 0, is dropped by `receive` without a log line.
 */
const ObserverEvent = taggedBy("type", [
  keepingRecord({ type: z.literal("main-unresponsive") }),
  keepingRecord({ type: z.literal("main-responsive"), sequence: positiveInteger }),
]);
export type ObserverEvent = z.infer<typeof ObserverEvent>;

export interface HealthWatchdogHostOptions extends WatcherHostOptions {
  processes: Pick<Processes, "fork">;
  entryPath: string;
  /** False keeps a lost observer from being replaced. */
  shouldRun(): boolean;
  onObserverEvent(event: ObserverEvent): void;
}

/** Hosts the observer: a helper process, which gets its heartbeats as messages and tells what it saw. */
export class HealthWatchdogHost extends WatcherHost<HealthWatchdogHostOptions> {
  private observer: HelperProcess | undefined;

  protected launch(): void {
    const { processes, entryPath, diagnosticsPath, shouldRun, log } = this.options;
    // Asked at each launch, restarts included. When it says no, nothing is scheduled either, so
    // the row of restarts ends here.
    if (!shouldRun()) return;
    try {
      const env = observerVariables(process.pid, diagnosticsPath);
      const observer = processes.fork(entryPath, { serviceName: HEALTH_WATCHDOG_SERVICE_NAME, env, output: "inherit" });
      observer.on("message", (message) => this.receive(message));
      // The handler keeps the observer it belongs to, so that `onExit` can tell a late exit from
      // that of the current one.
      observer.on("exit", (code) => this.onExit(observer, code));
      this.observer = observer;
      void this.publishHeartbeat();
    } catch (error) {
      log.warn("[health-watchdog] observer could not start", { errorName: errorName(error) });
      this.scheduleRestart();
    }
  }

  protected dismiss(): void {
    const { observer } = this;
    // Has to come before the field is cleared, since `post` sends through it. The local `observer`
    // keeps the process within reach for the kill.
    this.sendLifecycleMessage({ type: "stop" });
    this.observer = undefined;
    // Unreferenced, so the timer doesn't keep this process alive just to kill the observer.
    if (observer) setTimeout(() => observer.kill(), KILL_AFTER_STOP_MS).unref();
  }

  protected isListening(): boolean {
    return this.observer !== undefined;
  }

  protected sendHeartbeat(heartbeat: WatchdogHeartbeat): void {
    this.post(heartbeat, "[health-watchdog] heartbeat delivery failed", { sequence: heartbeat.sequence });
  }

  protected sendLifecycleMessage(message: WatchdogLifecycleMessage): void {
    this.post(message, "[health-watchdog] lifecycle delivery failed", { type: message.type });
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
    // True for an observer that was dismissed or replaced. Without this check its exit would clear
    // the current one and schedule a needless restart.
    if (observer !== this.observer) return;
    this.observer = undefined;
    this.options.log.warn("[health-watchdog] observer process exited", { code });
    this.scheduleRestart();
  }

  private post(message: WatchdogHeartbeat | WatchdogLifecycleMessage, warning: string, details: object): void {
    try {
      // With no observer this does nothing; a throw is logged, so a failed delivery doesn't reach
      // the caller.
      this.observer?.postMessage(message);
    } catch (error) {
      this.options.log.warn(warning, { ...details, errorName: errorName(error) });
    }
  }
}
