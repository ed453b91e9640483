/*
 * Pushes browser events and log entries to the traffic monitor window, and answers its requests
 * for the logs' present contents. The subscriptions belong to the registry and not to a window, so
 * they outlive a monitor that is closed and serve the next one. What arrives while no monitor is
 * open isn't sent; a monitor that opens later asks for the snapshots.
 */
import type { EventChannel, PayloadOf } from "#shared/channels/channelContracts.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { BrowserMode } from "../../browser-mode/browserMode.ts";
import type { BrowserConsoleLog } from "../../telemetry/log/BrowserConsoleLog.ts";
import type { IpcRegistry } from "../IpcRegistry.ts";
import { sendToWindow } from "../pageEvents.ts";
import type { WindowManager } from "./WindowManager.ts";

export interface TrafficMonitorSources {
  /**
   * `subscribeEvents` is taken out of its object and called alone, so it must work without `this`;
   * the two logs keep theirs.
   */
  browserMode: Pick<BrowserMode, "trafficLog" | "mainNetworkLog" | "subscribeEvents">;
  browserLog: BrowserConsoleLog;
}

/** The traffic monitor asks for what has been logged so far, and hears each new entry and event while it is open. */
export function registerTrafficMonitorIpc(
  registry: IpcRegistry,
  windowManager: WindowManager,
  { browserMode: { trafficLog, mainNetworkLog, subscribeEvents }, browserLog }: TrafficMonitorSources,
): void {
  function tell<Name extends EventChannel>(channel: Name, payload: PayloadOf<Name>): void {
    // Looked up at each event, because the monitor can be closed and opened again between two of
    // them.
    const monitor = windowManager.getTrafficMonitor();
    if (monitor) sendToWindow(monitor, channel, payload);
  }
  // What each subscription returns goes straight to `addCleanup`, which ties its end to the
  // registry's. The open request answers false when `openTrafficMonitor` gives null.
  registry
    .addCleanup(subscribeEvents((event) => tell("browser-mode:event", event)))
    .addCleanup(trafficLog.subscribe((entry) => tell(IpcChannels.BROWSER_TRAFFIC_LOG_ENTRY, entry)))
    .addCleanup(trafficLog.subscribeReset(() => tell(IpcChannels.BROWSER_TRAFFIC_LOG_RESET, undefined)))
    .addCleanup(browserLog.subscribeBrowserConsoleLog((entry) => tell(IpcChannels.BROWSER_CONSOLE_LOG_ENTRY, entry)))
    .addCleanup(mainNetworkLog.subscribe((entry) => tell(IpcChannels.BROWSER_MAIN_NETWORK_LOG_ENTRY, entry)))
    .handle(IpcChannels.BROWSER_TRAFFIC_MONITOR_OPEN, () => windowManager.openTrafficMonitor() !== null)
    .handle(IpcChannels.BROWSER_TRAFFIC_LOG_GET, () => trafficLog.snapshot())
    .handle(IpcChannels.BROWSER_CONSOLE_LOG_GET, () => browserLog.getBrowserConsoleLog())
    .handle(IpcChannels.BROWSER_MAIN_NETWORK_LOG_GET, () => mainNetworkLog.snapshot());
}
