import type { TrafficLogEntry, TrafficSummary } from "#shared/browser-mode/trafficRecords.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";

export type TrafficStart = Pick<TrafficLogEntry, "storeId" | "protocol" | "hostname" | "port" | "route"> &
  Partial<Pick<TrafficLogEntry, "ruleId" | "ruleVersion" | "ruleSource">>;

/** What is left out stays as it was. */
export interface TrafficEnd {
  endedAt?: number;
  statusCode?: number;
  sentBytes?: number;
  receivedBytes?: number;
}

/** The latest requests and tunnels of all stores, kept in memory for the traffic monitor. */
export class TrafficLog {
  /** Oldest first. */
  readonly #entries = new Map<string, TrafficLogEntry>();
  readonly #listeners = new ListenerSet<[TrafficLogEntry]>();
  readonly #resetListeners = new ListenerSet<[]>();
  readonly #limit: number;
  readonly #now: () => number;
  #sequence = 0;

  constructor({ limit = 2000, now = Date.now } = {}) {
    this.#limit = limit;
    this.#now = now;
  }

  start({ storeId, protocol, hostname, port, route, ...rule }: TrafficStart): TrafficLogEntry {
    const startedAt = this.#now();
    const entry: TrafficLogEntry = {
      id: `traffic:${startedAt}:${this.#sequence++}`,
      storeId,
      startedAt,
      endedAt: null,
      protocol,
      hostname,
      port,
      route,
      ruleId: rule.ruleId ?? null,
      ruleVersion: rule.ruleVersion ?? null,
      ruleSource: rule.ruleSource ?? "fallback",
      status: "pending",
      statusCode: null,
      durationMs: null,
      sentBytes: 0,
      receivedBytes: 0,
      error: null,
    };
    this.#keep(entry);
    return { ...entry };
  }

  complete(id: string, end: TrafficEnd = {}): void {
    this.#finish(id, end, { status: "completed", error: null });
  }

  fail(id: string, end: TrafficEnd & { error: string }): void {
    this.#finish(id, end, { status: "failed", error: end.error });
  }

  /** Newest first. */
  snapshot(): { entries: TrafficLogEntry[] } {
    return { entries: Array.from(this.#entries.values(), (entry) => ({ ...entry })).reverse() };
  }

  summary(): TrafficSummary {
    const summary = { direct: 0, proxy: 0, failed: 0 };
    for (const { route, status } of this.#entries.values()) {
      summary[route === "DIRECT" ? "direct" : "proxy"]++;
      if (status === "failed") summary.failed++;
    }
    return summary;
  }

  /** Hears each entry twice: when it starts and when it has finished. */
  subscribe(listener: (entry: TrafficLogEntry) => void): () => void {
    return this.#listeners.add((entry) => listener({ ...entry }));
  }

  clear(): void {
    this.#entries.clear();
    this.#resetListeners.emit();
  }

  subscribeReset(listener: () => void): () => void {
    return this.#resetListeners.add(listener);
  }

  #finish(id: string, end: TrafficEnd, outcome: Pick<TrafficLogEntry, "status" | "error">): void {
    const entry = this.#entries.get(id);
    if (entry?.status !== "pending") return;
    const endedAt = end.endedAt ?? this.#now();
    this.#keep({
      ...entry,
      ...outcome,
      endedAt,
      statusCode: end.statusCode ?? entry.statusCode,
      durationMs: Math.max(0, endedAt - entry.startedAt),
      sentBytes: end.sentBytes ?? entry.sentBytes,
      receivedBytes: end.receivedBytes ?? entry.receivedBytes,
    });
  }

  #keep(entry: TrafficLogEntry): void {
    this.#entries.set(entry.id, entry);
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size <= this.#limit) break;
      this.#entries.delete(oldest);
    }
    this.#listeners.emit(entry);
  }
}
