/*
 * Gives a page its access to browser mode: runtimes, tools, profiles, cookies, and the traffic,
 * network and console logs. Calls are built with request and notifications with listen, both over
 * the main process, and nothing is stored or checked in between. For several logs there is a pair,
 * a request for what exists and a listener for what follows.
 */
import type { RuntimeTarget } from "@korvane/protocol";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { MainChannels } from "./mainChannels.ts";

export function createBrowserModeApi({ request, listen }: MainChannels) {
  // Some channels are named by literals and others through IpcChannels. A literal has to be the
  // same text at the main process's end, so a rename must cover both.
  return {
    onEvent: listen("browser-mode:event"),
    getSnapshot: request("browser-mode:snapshot"),
    getKernelInfo: request("browser-mode:kernel:info"),
    clearKernel: request("browser-mode:kernel:clear"),
    openRuntime: request("browser-mode:runtime:open"),
    closeRuntime: request("browser-mode:runtime:close"),
    // Written out rather than passed through so that args can default to an empty object: the
    // channel gets three arguments even when the caller gives two.
    runTool: (target: RuntimeTarget, tool: string, args: Record<string, unknown> = {}) =>
      request("browser-mode:tool:run")(target, tool, args),
    listLivePages: request("browser-mode:pages:list"),
    openPath: request("browser-mode:open-path"),
    clearProfile: request("browser-mode:env:clear-profile"),
    clearAllProfile: request("browser-mode:env:clear-all-profile"),
    getStoresList: request("browser-mode:stores:list"),
    onUsageSummary: listen("browser-mode:usage-summary"),
    openTrafficMonitor: request(IpcChannels.BROWSER_TRAFFIC_MONITOR_OPEN),
    getTrafficLog: request(IpcChannels.BROWSER_TRAFFIC_LOG_GET),
    onTrafficLog: listen(IpcChannels.BROWSER_TRAFFIC_LOG_ENTRY),
    onTrafficLogReset: listen(IpcChannels.BROWSER_TRAFFIC_LOG_RESET),
    getTrafficRoutingStatus: request(IpcChannels.BROWSER_TRAFFIC_ROUTING_GET),
    getTrafficRoutingRules: request(IpcChannels.BROWSER_TRAFFIC_ROUTING_RULES_GET),
    refreshTrafficRouting: request(IpcChannels.BROWSER_TRAFFIC_ROUTING_REFRESH),
    onTrafficRoutingStatus: listen(IpcChannels.BROWSER_TRAFFIC_ROUTING_CHANGED),
    getConsoleLogSnapshot: request(IpcChannels.BROWSER_CONSOLE_LOG_GET),
    onDevToolsConsoleLog: listen(IpcChannels.BROWSER_CONSOLE_LOG_ENTRY),
    getMainNetworkLog: request(IpcChannels.BROWSER_MAIN_NETWORK_LOG_GET),
    onMainNetworkLog: listen(IpcChannels.BROWSER_MAIN_NETWORK_LOG_ENTRY),
    onCookieFetchFailed: listen("browser-mode:cookie:fetch-failed"),
    cookieDecision: request("browser-mode:cookie:decision"),
    focusRuntime: request("browser-mode:runtime:focus"),
    setUiLocale: request("browser-mode:ui-locale:set"),
  };
}
