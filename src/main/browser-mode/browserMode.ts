import type { AppContext } from "@korvane/protocol";
import type { AppWindow, HelperProcess } from "@korvane/shell";

/** What start-up, the session, the agent host and the shutdown ask of the store browsers. */
export interface BrowserMode {
  /** For every new main window. */
  initBrowserMode(mainWindow: AppWindow): Promise<void>;
  /** Rejects when it isn't certain that all have stopped. */
  closeAllBrowserRuntimes(): Promise<void>;
  /** At process exit: kills without waiting. */
  forceCloseAllBrowserRuntimes(): void;
  /** Refuses launches until the returned function is called. */
  blockLaunches(): () => void;
  syncBrowserErrorReportIdentity(update: { generation: number }): void;
  getBrowserHealthWatchdogProcesses(): { pid: number; role: string }[];
  /** Answers the helper's requests for a port to the browser tools. */
  attachBrowserBridgeListener(helper: HelperProcess): void;
  browserServer: {
    /** Where the browser extension reaches the agent. */
    setChatConfig(config: { chatServerPort: number; chatToken: string }): void;
    clearChatConfig(): void;
  };
  trafficLog: { clear(): void };
  trafficRoutingService: { setContext(context: (AppContext & { revision: number }) | null): void; dispose(): void };
}

/** Store browsers aren't built yet: none ever runs, and an agent that asks for their tools is told so. */
export function createBrowserMode(): BrowserMode {
  return {
    initBrowserMode: async () => {},
    closeAllBrowserRuntimes: async () => {},
    forceCloseAllBrowserRuntimes: () => {},
    blockLaunches: () => () => {},
    syncBrowserErrorReportIdentity: () => {},
    getBrowserHealthWatchdogProcesses: () => [],
    attachBrowserBridgeListener(helper) {
      helper.on("message", (message) => {
        if (message?.type !== "browser-mode:bridge:connect") return;
        const error = { code: "BRIDGE_NOT_READY", message: "Store browsers are not available in this version" };
        helper.postMessage({ type: "browser-mode:bridge:port", ok: false, error });
      });
    },
    browserServer: { setChatConfig: () => {}, clearChatConfig: () => {} },
    trafficLog: { clear: () => {} },
    trafficRoutingService: { setContext: () => {}, dispose: () => {} },
  };
}
