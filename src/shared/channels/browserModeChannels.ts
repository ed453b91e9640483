import type { BrowserModeEvent } from "../browser-mode/BrowserModeEvent.ts";
import type { MainNetworkLogEntry } from "../browser-mode/MainNetworkLogEntry.ts";
import type { TrafficLogEntry } from "../browser-mode/trafficRecords.ts";
import type { Event, Request, Unsettled } from "./channelKinds.ts";

export interface BrowserModeChannels {
  "browser-traffic-monitor:open": Request<[], boolean>;
  "browser-traffic-log:get": Request<[], { entries: TrafficLogEntry[] }>;
  "browser-traffic-log:entry": Event<TrafficLogEntry>;
  "browser-traffic-log:reset": Event;
  "browser-traffic-routing:get": Request<[], Unsettled>;
  "browser-traffic-routing:rules:get": Request<[request: Unsettled], Unsettled>;
  "browser-traffic-routing:refresh": Request<[], Unsettled>;
  "browser-traffic-routing:changed": Event<Unsettled>;
  "browser-console-log:get": Request<[], Unsettled>;
  "browser-console-log:entry": Event<Unsettled>;
  "browser-main-network-log:get": Request<[], MainNetworkLogEntry[]>;
  "browser-main-network-log:entry": Event<MainNetworkLogEntry>;
  "browser-mode:kernel:info": Request<[], Unsettled>;
  "browser-mode:kernel:clear": Request;
  "browser-mode:snapshot": Request<[], Unsettled>;
  "browser-mode:stores:list": Request<[], Unsettled>;
  "browser-mode:runtime:open": Request<[target: Unsettled], Unsettled>;
  "browser-mode:runtime:close": Request<[target: Unsettled], Unsettled>;
  "browser-mode:tool:run": Request<[target: Unsettled, tool: string, args: Record<string, unknown>], Unsettled>;
  "browser-mode:pages:list": Request<[target: Unsettled], Unsettled>;
  "browser-mode:open-path": Request<[path: string], Unsettled>;
  "browser-mode:env:clear-profile": Request<[target: Unsettled], Unsettled>;
  "browser-mode:env:clear-all-profile": Request<[target: Unsettled, options: Unsettled], Unsettled>;
  "browser-mode:runtime:focus": Request<[target: Unsettled], Unsettled>;
  "browser-mode:ui-locale:set": Request<[locale: string], Unsettled>;
  "browser-mode:cookie:decision": Request<[decisionId: string, decision: Unsettled], Unsettled>;
  "browser-mode:event": Event<BrowserModeEvent>;
  "browser-mode:usage-summary": Event<Unsettled>;
  "browser-mode:cookie:fetch-failed": Event<Unsettled>;
}
