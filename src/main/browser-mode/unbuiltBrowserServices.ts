import type { BrowserMode } from "./browserMode.ts";

/** Stands in for what isn't built yet: the pages' channels, and the extension with its server. */
export function unbuiltBrowserServices(): Omit<BrowserMode, BuiltService> {
  return {
    // Pages announce their language at every start; there is no extension to pass it on to.
    registerBrowserModeIpc: (registry) => void registry.handle("browser-mode:ui-locale:set", () => {}),
    browserServer: {
      setChatConfig: () => {},
      clearChatConfig: () => {},
      pushAgentMode: () => {},
      registerOpenInKorvane: () => {},
      registerOpenFilePreview: () => {},
      registerOpenPlan: () => {},
    },
    registerTrafficRoutingIpc: () => {},
  };
}

type BuiltService =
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
