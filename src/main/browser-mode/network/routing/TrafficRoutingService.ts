import { CheckError, checked } from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import { backoffMs } from "#shared/backoffMs.ts";
import {
  type RoutingSource,
  TrafficRoutingScope,
  type TrafficRoutingStatus,
} from "#shared/browser-mode/trafficRecords.ts";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import { RoutingError } from "./RoutingError.ts";
import type { RoutingConfig } from "./resolveTrafficRoute.ts";
import { type ActivePack, type PackRequest, type PackSource, takeRoutingPack } from "./takeRoutingPack.ts";

/** What a store's proxy asks for at every request. */
export interface RoutingSnapshot {
  config: RoutingConfig | null;
  source: RoutingSource;
  version: number | null;
  /** False once another account, company or session is signed in than the store was launched under. */
  current: boolean;
}

export interface TrafficRoutingOptions {
  log: LogBrowserMode;
  now?: () => number;
  random?: () => number;
  timeoutMs?: number;
}

/** All that belongs to one scope. A change of scope replaces it whole, so a late answer can't reach the next. */
interface ScopeRouting extends Pick<TrafficRoutingStatus, "lastSuccessAt" | "lastResult"> {
  scope: TrafficRoutingScope;
  pack: ActivePack | null;
  failuresInARow: number;
  refresh?: { ended: Promise<TrafficRoutingStatus>; abort: AbortController };
  timer?: NodeJS.Timeout;
}

const REFRESH_INTERVAL_MS = 24 * 3_600_000;
const RETRY = { baseMs: 30_000, capMs: 3_600_000 };

/** Holds the routing pack of the signed-in account and company, in memory only, and keeps it fresh. */
export class TrafficRoutingService {
  readonly #listeners = new ListenerSet<[]>();
  #routing: ScopeRouting | null = null;
  #sequence = 0;

  constructor(
    private readonly source: PackSource,
    private readonly options: TrafficRoutingOptions,
  ) {}

  getStatus(): TrafficRoutingStatus {
    const routing = this.#routing;
    return {
      sequence: this.#sequence,
      scope: routing && { ...routing.scope },
      ...describePack(routing?.pack),
      lastSuccessAt: routing?.lastSuccessAt ?? null,
      lastResult: routing?.lastResult ?? null,
      refreshing: routing?.refresh !== undefined,
    };
  }

  subscribe(listener: (status: TrafficRoutingStatus) => void): () => void {
    return this.#listeners.add(() => listener(this.getStatus()));
  }

  getScope(accountId: string, companyId: string): TrafficRoutingScope | null {
    const scope = this.#routing?.scope;
    return scope?.accountId === accountId && scope.companyId === companyId ? { ...scope } : null;
  }

  getConfig(scope: TrafficRoutingScope | null): RoutingConfig | null {
    return this.getSnapshot(scope).config;
  }

  getSnapshot(scope: TrafficRoutingScope | null): RoutingSnapshot {
    const current = isEqual(scope, this.#routing?.scope);
    const pack = current ? this.#routing?.pack : null;
    return { config: pack?.config ?? null, ...describePack(pack), current };
  }

  /** Answers whether that was a change. The earlier scope's pack is gone at once. */
  setContext(context: TrafficRoutingScope | null): boolean {
    const scope = checked(TrafficRoutingScope.nullable(), context);
    const earlier = this.#routing;
    if (isEqual(scope, earlier?.scope ?? null)) return false;
    this.#routing = scope && { scope, pack: null, failuresInARow: 0, lastSuccessAt: null, lastResult: null };
    clearTimeout(earlier?.timer);
    earlier?.refresh?.abort.abort();
    this.#announce();
    if (scope) void this.refresh();
    return true;
  }

  /** Joins a refresh that is under way. Never rejects: after a failure the active pack stays, and the status tells. */
  refresh(reason?: "browser-launch"): Promise<TrafficRoutingStatus> {
    const { log } = this.options;
    const routing = this.#routing;
    if (reason === "browser-launch") log("log", "[traffic-routing] browser launch requested refresh");
    if (!routing) {
      log("log", "[traffic-routing] refresh skipped without authentication");
      return Promise.resolve(this.getStatus());
    }
    if (routing.refresh) {
      log("log", "[traffic-routing] refresh already in progress");
      return routing.refresh.ended;
    }
    clearTimeout(routing.timer);
    log("log", "[traffic-routing] refresh started", cachedPackDetails(routing));
    const abort = new AbortController();
    const ended = this.#runRefresh(routing, abort);
    routing.refresh = { ended, abort };
    this.#announce();
    return ended;
  }

  dispose(): void {
    this.setContext(null);
    this.#listeners.clear();
  }

  async #runRefresh(routing: ScopeRouting, abort: AbortController): Promise<TrafficRoutingStatus> {
    const { log, now = Date.now } = this.options;
    try {
      const pack = await takeRoutingPack(routing.pack, (known) => this.#ask({ scope: routing.scope, ...known }, abort));
      if (routing !== this.#routing) return this.getStatus();
      routing.lastResult = pack.sha256 === routing.pack?.sha256 ? "unchanged" : "updated";
      routing.pack = pack;
      routing.failuresInARow = 0;
      routing.lastSuccessAt = now();
      const { version, rules } = pack.config;
      log("log", `[traffic-routing] refresh ${routing.lastResult}`, { version, ruleCount: rules.length });
    } catch (error) {
      if (routing !== this.#routing) return this.getStatus();
      routing.lastResult = "failed";
      routing.failuresInARow++;
      log("warn", describeRoutingRefreshFailure(error, abort.signal), cachedPackDetails(routing));
    }
    routing.refresh = undefined;
    routing.timer = setTimeout(() => void this.refresh(), this.#nextDelayMs(routing)).unref();
    this.#announce();
    return this.getStatus();
  }

  async #ask(request: Omit<PackRequest, "signal">, abort: AbortController) {
    const { signal } = abort;
    const giveUp = () => abort.abort(new RoutingError("REQUEST_TIMED_OUT"));
    const timer = setTimeout(giveUp, this.options.timeoutMs ?? 15_000).unref();
    try {
      return await raceWithSignal(this.source.fetchPack({ ...request, signal }), signal);
    } finally {
      clearTimeout(timer);
    }
  }

  /** A little early, by chance, so that a company's computers don't all ask at once. */
  #nextDelayMs({ failuresInARow }: ScopeRouting): number {
    const { random = Math.random } = this.options;
    const baseMs = failuresInARow === 0 ? REFRESH_INTERVAL_MS : backoffMs(failuresInARow - 1, RETRY);
    return Math.round(baseMs * (0.9 + 0.1 * random()));
  }

  #announce(): void {
    this.#sequence++;
    this.#listeners.emit();
  }
}

function describePack(pack: ActivePack | null | undefined): Pick<RoutingSnapshot, "source" | "version"> {
  return { source: pack?.source ?? "fallback", version: pack?.config.version ?? null };
}

function cachedPackDetails({ pack }: ScopeRouting) {
  return pack ? { hasCachedPack: true, version: pack.config.version } : { hasCachedPack: false };
}

function describeRoutingRefreshFailure(error: unknown, signal: AbortSignal): string {
  if (signal.aborted) return "[traffic-routing] refresh timed out";
  if (error instanceof CheckError || error instanceof SyntaxError) {
    return "[traffic-routing] refresh rejected invalid response";
  }
  const code = error instanceof RoutingError ? error.code : undefined;
  if (code === "INVALID_DIGEST") return "[traffic-routing] refresh rejected invalid digest";
  if (code === "CONTEXT_CHANGED") return "[traffic-routing] refresh rejected authentication context";
  return "[traffic-routing] refresh failed";
}
