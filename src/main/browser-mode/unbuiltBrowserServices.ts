import type { BrowserMode } from "./browserMode.ts";

/** Stands in for what isn't built yet: the pages' channels, the extension with its server, and traffic routing. */
export function unbuiltBrowserServices(): Omit<BrowserMode, BuiltService> {
  const emptyLog = { snapshot: () => [], subscribe: () => () => {} };
  return {
    // Pages announce their language at every start; there is no extension to pass it on to.
    registerBrowserModeIpc: (registry) => void registry.handle("browser-mode:ui-locale:set", () => {}),
    syncBrowserErrorReportIdentity: () => {},
    browserServer: {
      setChatConfig: () => {},
      clearChatConfig: () => {},
      pushAgentMode: () => {},
      registerOpenInKorvane: () => {},
      registerOpenFilePreview: () => {},
      registerOpenPlan: () => {},
    },
    trafficLog: { ...emptyLog, clear: () => {}, subscribeReset: () => () => {} },
    registerTrafficRoutingIpc: () => {},
    trafficRoutingService: { setContext: () => {}, dispose: () => {} },
  };
}

type BuiltService =
  | "initBrowserMode"
  | "mainNetworkLog"
  | "closeAllBrowserRuntimes"
  | "forceCloseAllBrowserRuntimes"
  | "blockLaunches"
  | "getBrowserHealthWatchdogProcesses"
  | "attachBrowserBridgeListener";
