import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import type { RoutingConfig } from "../routing/resolveTrafficRoute.ts";
import type { RoutingSnapshot } from "../routing/TrafficRoutingService.ts";
import type { TrafficLog } from "../traffic-log/TrafficLog.ts";
import { StoreProxy } from "./StoreProxy.ts";
import type { PopEndpoint } from "./upstream/openPopTunnel.ts";
import { type UpstreamOptions, Upstreams } from "./upstream/Upstreams.ts";

export interface ProxyManagerOptions extends UpstreamOptions {
  trafficLog: TrafficLog;
  logBrowserMode: LogBrowserMode;
  /** With 0, the system picks the port. */
  nextPort(): number;
  /** Asked when a point of presence refuses a store's token. Whoever has a newer one then calls `update`. */
  renewToken?(storeId: string): Promise<unknown>;
}

/** Asked at every request, or fixed. Without any, everything goes through the point of presence. */
export type ProxyRouting = (() => RoutingSnapshot) | RoutingConfig | undefined;

/** One proxy for each running store. */
export class ProxyManager {
  readonly #proxies = new Map<string, StoreProxy>();
  readonly #upstreams: Upstreams;

  constructor(private readonly options: ProxyManagerOptions) {
    this.#upstreams = new Upstreams(options);
  }

  /** Gives the port on 127.0.0.1. A store that has its proxy already keeps that as it is. */
  async start(
    storeId: string,
    pop: PopEndpoint,
    routing?: ProxyRouting,
    { lifecycleId }: { lifecycleId?: string } = {},
  ): Promise<number> {
    const { trafficLog, logBrowserMode, renewToken } = this.options;
    const getRouting = typeof routing === "function" ? routing : () => fixedSnapshot(routing);
    const upstreams = this.#upstreams;
    const road = { storeId, lifecycleId, pop, renewToken, getRouting, upstreams, trafficLog, logBrowserMode };
    const proxy = this.#proxies.get(storeId) ?? new StoreProxy(road, this.options.nextPort);
    this.#proxies.set(storeId, proxy);
    try {
      return await proxy.ready;
    } catch (error) {
      if (this.#proxies.get(storeId) === proxy) this.#proxies.delete(storeId);
      throw error;
    }
  }

  /** For the tunnels to come; open ones go on. False when the store has no proxy. */
  update(storeId: string, pop: PopEndpoint): boolean {
    const proxy = this.#proxies.get(storeId);
    if (!proxy) return false;
    proxy.road.pop = pop;
    const details = { popHost: pop.host, popPort: pop.port };
    this.options.logBrowserMode("log", `[browser-mode/proxy] env ${storeId} token refreshed`, details);
    return true;
  }

  stop(storeId: string, closeSource = "runtime_cleanup"): void {
    const proxy = this.#proxies.get(storeId);
    this.#proxies.delete(storeId);
    proxy?.stop(closeSource);
  }

  stopAll(): void {
    for (const storeId of this.#proxies.keys()) this.stop(storeId);
  }

  getPort(storeId: string): number | undefined {
    return this.#proxies.get(storeId)?.port;
  }
}

function fixedSnapshot(config: RoutingConfig | undefined): RoutingSnapshot {
  if (!config) return { config: null, source: "fallback", version: null, current: true };
  return { config, source: "mock", version: config.version, current: true };
}
