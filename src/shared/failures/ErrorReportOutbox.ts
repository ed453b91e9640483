import { openRecord, z } from "@korvane/protocol";
import { parseRetryAfterHeader } from "@sentry/core";
import { backoffMs } from "../backoffMs.ts";
import { ListenerSet } from "../ListenerSet.ts";
import type { Logger } from "../logging/Logger.ts";
import { LogRateLimiter } from "../logging/LogRateLimiter.ts";
import { isRefusedForGood } from "./isRefusedForGood.ts";

/** The envelope is the request's body. */
export const QueuedReport = openRecord({ eventId: z.string(), queuedAt: z.number(), envelope: z.string() });
export type QueuedReport = z.infer<typeof QueuedReport>;

/** Where waiting reports outlive the process. Synchronous, since the process may be about to die. */
export interface ReportStore {
  load(): QueuedReport[];
  save(report: QueuedReport): void;
  remove(eventId: string): void;
}

export interface OutboxOptions {
  url: string;
  /** Without one, reports wait in memory only. */
  store?: ReportStore;
  fetch: typeof fetch;
  now: () => number;
  /** Never the main log: a report that can't be sent must not cause more traffic. */
  console: Pick<Logger, "warn">;
}

const MAX_REPORTS = 100;
const MAX_AGE_MS = 7 * 24 * 60 * 60_000;
const RETRY = { baseMs: 1000, capMs: 5 * 60_000 };
const SEND_TIMEOUT_MS = 15_000;

/** Keeps each report from the moment it is made until the service has answered for it, and sends them in order. */
export class ErrorReportOutbox {
  private readonly waiting = new Map<string, QueuedReport>();
  private readonly answered = new ListenerSet<[eventId: string]>();
  private readonly warnings: LogRateLimiter;
  private sending: Promise<void> | null = null;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  private failures = 0;
  private pausedUntil = 0;

  constructor(private readonly options: OutboxOptions) {
    this.warnings = new LogRateLimiter(60_000, options.now);
    this.withStore((store) => {
      for (const report of store.load().sort((a, b) => a.queuedAt - b.queuedAt)) {
        this.waiting.set(report.eventId, report);
      }
    });
    // Not at once: start-up comes first, and a second launch has quit by then.
    if (this.waiting.size > 0) this.retryLater();
  }

  /** An event that is already waiting stays as it is. */
  add(eventId: string, envelope: string): void {
    // First too: an expired copy must not stand in for the event.
    this.prune();
    if (!this.waiting.has(eventId)) {
      const report = { eventId, envelope, queuedAt: this.options.now() };
      this.waiting.set(eventId, report);
      this.withStore((store) => store.save(report));
      this.prune();
    }
    if (this.failures === 0) void this.flush();
  }

  /** Tries now. True only when nothing waits any more. */
  async flush(): Promise<boolean> {
    this.sending ??= this.sendAll().finally(() => {
      this.sending = null;
      if (this.waiting.size > 0) this.retryLater();
    });
    await this.sending;
    return this.waiting.size === 0;
  }

  /** Calls back when the service has taken the event or refused it for good, however long that takes. */
  whenAnswered(eventId: string, listener: () => void): void {
    const stop = this.answered.add((answeredId) => {
      if (answeredId !== eventId) return;
      stop();
      listener();
    });
  }

  private async sendAll(): Promise<void> {
    // Lets the code that reported go on first, and gathers the reports of one turn.
    await Promise.resolve();
    if (this.options.now() < this.pausedUntil) return;
    this.prune();
    for (const report of this.waiting.values()) {
      if (!(await this.send(report))) {
        this.failures++;
        return;
      }
      this.failures = 0;
      this.answered.emit(report.eventId);
      this.forget(report.eventId);
    }
  }

  /** True when the service has answered for good. */
  private async send({ eventId, envelope }: QueuedReport): Promise<boolean> {
    const { url, fetch, now } = this.options;
    try {
      const response = await fetch(url, {
        method: "POST",
        body: envelope,
        signal: AbortSignal.timeout(SEND_TIMEOUT_MS),
      });
      await response.body?.cancel();
      if (response.ok) return true;
      this.warn({ eventId, statusCode: response.status, status: "http_rejected" });
      const retryAfter = response.headers.get("retry-after");
      if (retryAfter) this.pausedUntil = now() + parseRetryAfterHeader(retryAfter, now());
      return isRefusedForGood(response.status);
    } catch {
      this.warn({ eventId, failed: true, status: "transport_rejected" });
      return false;
    }
  }

  private retryLater(): void {
    clearTimeout(this.retryTimer);
    const delayMs = Math.max(backoffMs(Math.max(0, this.failures - 1), RETRY), this.pausedUntil - this.options.now());
    this.retryTimer = setTimeout(() => void this.flush(), Math.min(delayMs, RETRY.capMs));
    // In Node the timer is an object, and must not keep the process alive.
    Object(this.retryTimer).unref?.();
  }

  private prune(): void {
    for (const { eventId, queuedAt } of this.waiting.values()) {
      if (this.waiting.size > MAX_REPORTS || this.options.now() - queuedAt > MAX_AGE_MS) this.forget(eventId);
    }
  }

  private forget(eventId: string): void {
    this.waiting.delete(eventId);
    this.withStore((store) => store.remove(eventId));
  }

  private withStore(use: (store: ReportStore) => void): void {
    try {
      if (this.options.store) use(this.options.store);
    } catch {
      // A full disk is just when reports matter: they still wait in memory and are sent from there.
    }
  }

  private warn(outcome: object): void {
    if (!this.warnings.shouldLog("transport")) return;
    this.options.console.warn("[observability] transport failure; SDK offline transport owns persistence/replay", {
      ...outcome,
      at: this.options.now(),
    });
  }
}
