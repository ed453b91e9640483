import type { AppContext } from "@korvane/protocol";
import type { AppWindow, HelperProcess } from "@korvane/shell";
import type { Unsettled } from "#shared/channels/channelKinds.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import type { SessionCoordinator } from "../auth/session/sessionCoordinator.ts";

export interface OpenInKorvaneRequest {
  sessionId?: string;
  newSession?: boolean;
  openToolReplay?: boolean;
  toolCallId?: string;
  sessionTitle?: string;
}

/** Whom the browser server calls when the extension wants something opened. Each answers whether it opened anything. */
export interface OpenInAppCallbacks {
  registerOpenInKorvane(open: (request: OpenInKorvaneRequest) => Promise<boolean>): void;
  registerOpenFilePreview(open: (path: string) => Promise<boolean>): void;
  registerOpenPlan(
    open: (plan: { sessionId: string; sourceMessageId: string; planTitle: string }) => Promise<boolean>,
  ): void;
}

/** A log that the traffic monitor shows. */
interface MonitoredLog {
  snapshot(): Unsettled[];
  subscribe(listener: (entry: Unsettled) => void): () => void;
}

/** What start-up, the session, the agent host, the windows and the shutdown ask of the store browsers. */
export interface BrowserMode {
  /** The channels whose names begin with "browser-mode:". */
  registerBrowserModeIpc(registry: IpcRegistry): void;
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
  browserServer: OpenInAppCallbacks & {
    /** Where the browser extension reaches the agent. */
    setChatConfig(config: { chatServerPort: number; chatToken: string }): void;
    clearChatConfig(): void;
  };
  trafficLog: MonitoredLog & { clear(): void; subscribeReset(listener: () => void): () => void };
  /** The requests to the browser-management service. */
  mainNetworkLog: MonitoredLog;
  /** The routing channels, which serve the traffic monitor's window only. */
  registerTrafficRoutingIpc(
    registry: IpcRegistry,
    parts: { coordinator: SessionCoordinator; getTrafficMonitor(): AppWindow | null },
  ): void;
  trafficRoutingService: { setContext(context: (AppContext & { revision: number }) | null): void; dispose(): void };
}

/** Store browsers aren't built yet: none ever runs, and an agent that asks for their tools is told so. */
export function createBrowserMode(): BrowserMode {
  const emptyLog: MonitoredLog = { snapshot: () => [], subscribe: () => () => {} };
  return {
    // Pages announce their language at every start; there is no browser to pass it on to.
    registerBrowserModeIpc: (registry) => void registry.handle("browser-mode:ui-locale:set", () => {}),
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
    browserServer: {
      setChatConfig: () => {},
      clearChatConfig: () => {},
      registerOpenInKorvane: () => {},
      registerOpenFilePreview: () => {},
      registerOpenPlan: () => {},
    },
    trafficLog: { ...emptyLog, clear: () => {}, subscribeReset: () => () => {} },
    mainNetworkLog: emptyLog,
    registerTrafficRoutingIpc: () => {},
    trafficRoutingService: { setContext: () => {}, dispose: () => {} },
  };
}
