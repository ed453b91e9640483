import { backoffMs } from "#shared/backoffMs.ts";
import { errorName } from "#shared/errorName.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import {
  RESUME_GRACE_MS,
  type WatchdogChildProcess,
  type WatchdogHeartbeat,
  type WatchdogLifecycleMessage,
} from "../../../companion/watchdogMessages.ts";

const RESTART_BACKOFF = { baseMs: 1000, capMs: 30_000 };

/** Where a heartbeat's content comes from; asked anew for each. */
export interface HeartbeatSource {
  getPhase(): "running" | "shutdown";
  getStage(): string;
  getChildProcesses(): { pid: number | undefined; role: string }[];
  getThreadpoolProbeSnapshot(): WatchdogHeartbeat["threadpoolProbe"];
}

export interface WatcherHostOptions {
  diagnosticsPath: string;
  source: HeartbeatSource;
  log: Logger;
}

/** The main process's side of a process that watches it: starts it, sends it heartbeats, and replaces it when lost. */
export abstract class WatcherHost<Options extends WatcherHostOptions> {
  protected status: "new" | "started" | "stopped" = "new";
  protected restartAttempt = 0;
  /** Counts on when the watcher is replaced. */
  private sequence = 0;
  private systemSuspended = false;
  private restartTimer: NodeJS.Timeout | undefined;

  constructor(protected readonly options: Options) {}

  start(): void {
    if (this.status !== "new") return;
    this.status = "started";
    this.launch();
  }

  /** Not part of a normal quit, which is watched to its end. */
  stop(): void {
    this.status = "stopped";
    clearTimeout(this.restartTimer);
    this.dismiss();
  }

  /** Resolves when it has left. Never rejects. */
  async publishHeartbeat(): Promise<void> {
    if (!this.isListening() || this.systemSuspended) return;
    const { source } = this.options;
    await this.sendHeartbeat({
      type: "heartbeat",
      sequence: ++this.sequence,
      sentAt: Date.now(),
      phase: source.getPhase(),
      stage: source.getStage(),
      childProcesses: this.takeInventory(),
      threadpoolProbe: source.getThreadpoolProbeSnapshot(),
    });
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

  protected abstract launch(): void;
  protected abstract dismiss(): void;
  protected abstract isListening(): boolean;
  protected abstract sendHeartbeat(heartbeat: WatchdogHeartbeat): void | Promise<void>;
  protected abstract sendLifecycleMessage(message: WatchdogLifecycleMessage): void;

  protected scheduleRestart(): void {
    const waitMs = backoffMs(this.restartAttempt++, RESTART_BACKOFF);
    this.restartTimer = setTimeout(() => this.launch(), waitMs).unref();
  }

  private takeInventory(): WatchdogChildProcess[] {
    try {
      return this.options.source.getChildProcesses().filter(isOtherProcess);
    } catch (error) {
      this.options.log.warn("[health-watchdog] child process inventory failed", { errorName: errorName(error) });
      return [];
    }
  }
}

/** One bad entry would make a watcher drop the whole heartbeat, and the main process look stalled. */
function isOtherProcess(child: { pid: number | undefined; role: string }): child is WatchdogChildProcess {
  const { pid = 0 } = child;
  return Number.isSafeInteger(pid) && pid > 0 && pid !== process.pid;
}
