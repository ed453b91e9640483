/*
 * Types the channels for store browsers: the traffic, console and network logs, the routing
 * status, and the control of kernels, runtimes, pages and profiles. Each log pairs a request for
 * the entries with an event for a single entry, so a viewer can load a list and then add to it.
 * Control goes by requests, while progress and results that nobody asked for arrive as events.
 */
import type { LivePage, RuntimeTarget } from "@korvane/protocol";
import type { BrowserConsoleLogEntry } from "../browser-mode/BrowserConsoleLogEntry.ts";
import type { BrowserModeEvent } from "../browser-mode/BrowserModeEvent.ts";
import type { BrowserStoreEntry } from "../browser-mode/BrowserStoreEntry.ts";
import type { BrowserUsageSummary } from "../browser-mode/BrowserUsageSummary.ts";
import type { KernelInfo } from "../browser-mode/KernelInfo.ts";
import type { MainNetworkLogEntry } from "../browser-mode/MainNetworkLogEntry.ts";
import type {
  MonitoredRoutingStatus,
  RoutingRulesPage,
  RoutingRulesQuery,
} from "../browser-mode/routingMonitorRecords.ts";
import type { BrowserModeSnapshot, CookieDecision } from "../browser-mode/runtimeStates.ts";
import type { TrafficLogEntry } from "../browser-mode/trafficRecords.ts";
import type { Event, Request } from "./channelKinds.ts";

/**
 * The traffic log wraps its entries in an object, while the other two logs answer with a bare
 * array. A traffic entry may still be pending, with no end time, status code or duration, so a
 * reader must not take it as finished. The void answer to a runtime launch can't tell a success
 * from a cancelled launch. Tool parameters and results are checked by no type here: the caller has
 * to narrow the unknown answer. When the cookie event names a store, its id goes back with the
 * choice in the cookie decision request.
 */
export interface BrowserModeChannels {
  "browser-traffic-monitor:open": Request<[], boolean>;
  "browser-traffic-log:get": Request<[], { entries: TrafficLogEntry[] }>;
  "browser-traffic-log:entry": Event<TrafficLogEntry>;
  "browser-traffic-log:reset": Event;
  "browser-traffic-routing:get": Request<[], MonitoredRoutingStatus>;
  "browser-traffic-routing:rules:get": Request<[query: RoutingRulesQuery], RoutingRulesPage>;
  "browser-traffic-routing:refresh": Request<[], MonitoredRoutingStatus>;
  "browser-traffic-routing:changed": Event<MonitoredRoutingStatus>;
  "browser-console-log:get": Request<[], BrowserConsoleLogEntry[]>;
  "browser-console-log:entry": Event<BrowserConsoleLogEntry>;
  "browser-main-network-log:get": Request<[], MainNetworkLogEntry[]>;
  "browser-main-network-log:entry": Event<MainNetworkLogEntry>;
  "browser-mode:kernel:info": Request<[], KernelInfo>;
  "browser-mode:kernel:clear": Request;
  "browser-mode:snapshot": Request<[], BrowserModeSnapshot>;
  "browser-mode:stores:list": Request<[], { stores: BrowserStoreEntry[] }>;
  /** Answers when the launch is over, also when it was cancelled or the browser wasn't idle. */
  "browser-mode:runtime:open": Request<[target: RuntimeTarget]>;
  "browser-mode:runtime:close": Request<[target: RuntimeTarget]>;
  "browser-mode:tool:run": Request<[target: RuntimeTarget, tool: string, params: Record<string, unknown>], unknown>;
  "browser-mode:pages:list": Request<[target: RuntimeTarget], LivePage[]>;
  /** Answers why it wasn't opened, else an empty text. */
  "browser-mode:open-path": Request<[path: string], string>;
  /** A store's id or "__direct__"; without either, all stores of the company. */
  "browser-mode:env:clear-profile": Request<[storeKey?: string]>;
  /** Also empties the cookies that the service keeps. */
  "browser-mode:env:clear-all-profile": Request<[storeId: string, envId: string]>;
  "browser-mode:runtime:focus": Request<[storeKey: string]>;
  "browser-mode:ui-locale:set": Request<[locale: string]>;
  "browser-mode:cookie:decision": Request<[storeId: string, decision: CookieDecision]>;
  "browser-mode:event": Event<BrowserModeEvent>;
  "browser-mode:usage-summary": Event<BrowserUsageSummary>;
  /** The id of a store whose launch waits 30 s for a decision. */
  "browser-mode:cookie:fetch-failed": Event<string>;
}
