import type { BrowserMode } from "./browserMode.ts";

/** Stands in for what isn't built yet: the routing channels. */
export function unbuiltBrowserServices(): Omit<BrowserMode, BuiltService> {
  return {
    registerTrafficRoutingIpc: () => {},
  };
}

type BuiltService =
  | "browserServer"
  | "registerBrowserModeIpc"
  | "trafficLog"
  | "trafficRoutingService"
  | "initBrowserMode"
  | "mainNetworkLog"
  | "closeAllBrowserRuntimes"
  | "forceCloseAllBrowserRuntimes"
  | "blockLaunches"
  | "syncBrowserErrorReportIdentity"
  | "getBrowserHealthWatchdogProcesses"
  | "attachBrowserBridgeListener";
