/*
 * Runs one small file-system task every ten seconds and times it. The state goes from idle to
 * pending and back, or through stalled when the task takes over five seconds. `getSnapshot` can be
 * read at any moment and works out the pending time afresh.
 */
import { stat } from "node:fs/promises";
import type { Logger } from "#shared/logging/Logger.ts";
import type { ThreadpoolProbeSnapshot } from "../../../companion/watchdogMessages.ts";

const PERIOD_MS = 10_000;
const STALLED_AFTER_MS = 5000;

/**
 * Notices when the runtime's worker threads are all stuck, as they are behind a dead network drive. The event loop
 * still turns then, so heartbeats alone would show nothing.
 */
export class ThreadpoolProbe {
  private state: ThreadpoolProbeSnapshot["state"] = "not_started";
  private lastStartedAt: number | null = null;
  private lastCompletedAt: number | null = null;
  private lastStalledMs: number | null = null;
  private interval: NodeJS.Timeout | undefined;
  private stallTimer: NodeJS.Timeout | undefined;

  constructor(
    private readonly log: Logger,
    private readonly runThreadpoolTask: () => Promise<unknown> = () => stat(process.execPath),
  ) {}

  start(): void {
    // Starts once only: `stop` clears the timers but leaves the state, so a later `start` does
    // nothing.
    if (this.state !== "not_started") return;
    this.state = "idle";
    this.interval = setInterval(() => void this.check(), PERIOD_MS).unref();
  }

  stop(): void {
    clearInterval(this.interval);
    clearTimeout(this.stallTimer);
  }

  getSnapshot(): ThreadpoolProbeSnapshot {
    const { state, lastStartedAt, lastCompletedAt, lastStalledMs } = this;
    return { state, lastStartedAt, lastCompletedAt, pendingMs: this.pendingMs(), lastStalledMs };
  }

  private pendingMs(): number {
    const isRunning = this.state === "pending" || this.state === "stalled";
    // Never below 0, even if the system clock is set back during a task.
    return isRunning && this.lastStartedAt !== null ? Math.max(0, Date.now() - this.lastStartedAt) : 0;
  }

  private async check(): Promise<void> {
    // While a task is still out, the tick is skipped, so a stuck pool gets no further tasks from
    // here.
    if (this.state !== "idle") return;
    this.state = "pending";
    this.lastStartedAt = Date.now();
    this.stallTimer = setTimeout(() => {
      this.state = "stalled";
      this.log.warn("[threadpool-probe] the worker thread pool has stalled", { pendingMs: this.pendingMs() });
    }, STALLED_AFTER_MS).unref();
    // A task that fails has had its thread too.
    await Promise.allSettled([this.runThreadpoolTask()]);
    this.complete();
  }

  private complete(): void {
    clearTimeout(this.stallTimer);
    if (this.state === "stalled") {
      // Measured before the state returns to idle, after which `pendingMs` gives 0. It counts from
      // the task's start: one that ends after 12 seconds is recorded as about 12000, not 7000.
      this.lastStalledMs = this.pendingMs();
      this.log.info("[threadpool-probe] the worker thread pool has recovered", { stalledMs: this.lastStalledMs });
    }
    this.state = "idle";
    this.lastCompletedAt = Date.now();
  }
}
