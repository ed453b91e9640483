import type { Socket } from "node:net";
import type { TrafficRoute } from "@korvane/protocol";
import type { TrafficLogEntry } from "#shared/browser-mode/trafficRecords.ts";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import { resolveTrafficRoute } from "../routing/resolveTrafficRoute.ts";
import type { RoutingSnapshot } from "../routing/TrafficRoutingService.ts";
import type { TrafficLog } from "../traffic-log/TrafficLog.ts";
import { classifyProxyError, type NetworkStage } from "./classifyProxyError.ts";
import { ProxyError, RUNTIME_CLOSED } from "./ProxyError.ts";
import type { PopEndpoint } from "./upstream/openPopTunnel.ts";
import type { RouteTarget, Upstreams } from "./upstream/Upstreams.ts";

/** What the requests of one store share. */
export interface StoreRoad {
  readonly storeId: string;
  readonly lifecycleId?: string;
  /** Replaced when the token is renewed. */
  pop: PopEndpoint;
  renewToken?(storeId: string): Promise<unknown>;
  /** One at a time, for all requests that were refused. */
  renewal?: Promise<unknown>;
  getRouting(): RoutingSnapshot;
  readonly upstreams: Upstreams;
  readonly trafficLog: TrafficLog;
  readonly logBrowserMode: LogBrowserMode;
}

/** One plain request or tunnel: which road it takes, how much has passed, and what is told of its end. */
export class Passage {
  readonly route: TrafficRoute;
  /** None while the store's company isn't the signed-in one. */
  readonly entryId: string | undefined;
  readonly startedAt = Date.now();
  readonly bytes = { sentBytes: 0, receivedBytes: 0 };
  #opening: AbortController | undefined;
  #upstream: Socket | undefined;
  #hasEnded = false;

  constructor(
    private readonly road: StoreRoad,
    private readonly protocol: TrafficLogEntry["protocol"],
    private readonly target: RouteTarget,
    private readonly onEnded: () => void,
  ) {
    const { config, version: ruleVersion, source: ruleSource, current } = road.getRouting();
    const { host: hostname, port } = target;
    const { action: route, ruleId } = resolveTrafficRoute(config, hostname);
    const start = { storeId: road.storeId, protocol, hostname, port, route, ruleId, ruleVersion, ruleSource };
    this.route = route;
    this.entryId = current ? road.trafficLog.start(start).id : undefined;
  }

  /** A road that fails is never exchanged for the other: the marketplace would see another address. */
  async openUpstream(): Promise<Socket> {
    const { road, target } = this;
    this.#opening = new AbortController();
    const { signal } = this.#opening;
    this.#upstream = await (this.route === "DIRECT"
      ? road.upstreams.openDirect(target, () => road.getRouting().current, signal)
      : this.#openThroughPop(signal));
    this.#opening = undefined;
    if (!this.#hasEnded) return this.#upstream;
    this.#upstream.destroy();
    throw RUNTIME_CLOSED;
  }

  /** A token ends while the computer sleeps, and the first page afterwards can be quicker than whoever renews it. */
  async #openThroughPop(signal: AbortSignal): Promise<Socket> {
    const { road, target } = this;
    const { pop } = road;
    try {
      return await road.upstreams.openThroughPop(target, pop, signal);
    } catch (error) {
      if (!(error instanceof ProxyError) || error.statusCode !== 407) throw error;
      if (road.pop === pop) {
        road.renewal ??= road.renewToken?.(road.storeId).finally(() => {
          road.renewal = undefined;
        });
        await raceWithSignal(road.renewal, signal);
      }
      if (road.pop === pop) throw error;
      return road.upstreams.openThroughPop(target, road.pop, signal);
    }
  }

  /** Gives up the upstream, open or opening. True for the first caller only, who then tells how it went. */
  end(): boolean {
    if (this.#hasEnded) return false;
    this.#hasEnded = true;
    this.#opening?.abort(RUNTIME_CLOSED);
    this.#upstream?.destroy();
    this.onEnded();
    return true;
  }

  complete(statusCode: number): void {
    if (this.entryId) this.road.trafficLog.complete(this.entryId, { statusCode, ...this.bytes });
  }

  fail(error: string, statusCode?: number): void {
    if (this.entryId) this.road.trafficLog.fail(this.entryId, { error, statusCode, ...this.bytes });
  }

  /** Gives the short text for the traffic log. */
  logFailure(error: unknown, networkStage: NetworkStage, statusCode?: number): string {
    const failure = classifyProxyError(error, networkStage, statusCode);
    const hostname = this.target.host;
    this.warn("proxy request failed", { hostname, networkStage, ...failure, statusCode: statusCode ?? null });
    return failure.errorCode ? `${failure.errorCategory} (${failure.errorCode})` : failure.errorCategory;
  }

  warn(message: string, details: object): void {
    const { road, protocol, route } = this;
    const durationMs = Math.max(0, Date.now() - this.startedAt);
    const own = { lifecycleId: road.lifecycleId, runtimeKind: "store", protocol, route, durationMs, ...this.bytes };
    try {
      road.logBrowserMode("warn", `[browser-mode/network] ${message}`, { ...own, ...details });
    } catch {
      // The browser must get its answer even so.
    }
  }
}
