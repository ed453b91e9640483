import type { AppContext } from "@korvane/protocol";
import type { TelemetryEventProperties } from "@korvane/protocol/telemetry";
import type { BrowserModeEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import type { BrowserManagement } from "../../network/management/createBrowserManagement.ts";
import type { ManagedPlugins } from "../../network/plugins/ManagedPlugins.ts";
import type { ProxyManager } from "../../network/proxy/ProxyManager.ts";
import type { TrafficRoutingService } from "../../network/routing/TrafficRoutingService.ts";
import type { BrowserServer } from "../../network/server/BrowserServer.ts";
import type { NativeLayer } from "../createNativeLayer.ts";
import type { LazyLayer } from "../LazyLayer.ts";
import type { RuntimeStates } from "../lifecycle/RuntimeStates.ts";
import type { UnsentCookieStore } from "./cookies/UnsentCookies.ts";
import type { StoreSignIn } from "./StoreSignIn.ts";

/** What the manager hands to its stores. */
export interface StoreOwner {
  states: RuntimeStates;
  native: LazyLayer<NativeLayer>;
  broadcast(event: BrowserModeEvent): void;
  tellCookieFetchFailed(storeId: string): void;
  trackStoreStarted(properties: TelemetryEventProperties<"brower_store_started">): void;
  getAppContext(): AppContext | null;
  logBrowserMode: LogBrowserMode;
  now(): number;
}

/** The services that a store runs on. */
export interface StoreServices {
  management: BrowserManagement;
  plugins: Pick<ManagedPlugins, "prepareManagedPlugins" | "acquirePluginPathLeases">;
  proxyManager: Pick<ProxyManager, "start" | "update" | "stop">;
  trafficRoutingService: Pick<TrafficRoutingService, "getScope" | "getSnapshot">;
  browserServer: BrowserServer;
  signIn: StoreSignIn;
  unsentCookies: UnsentCookieStore;
  userDataPath: string;
  /** From the end of one round to the start of the next; 30 s when left out. */
  heartbeatIntervalMs?: number;
}

export type StoreParts = StoreOwner & StoreServices;
