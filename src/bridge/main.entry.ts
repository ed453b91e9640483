import type { BridgeShell } from "@korvane/shell/bridge";
import type { LogLevel } from "#shared/logging/Logger.ts";
import { startBridgeErrorReporting } from "./bridgeErrorReporting.ts";
import { mainChannels } from "./mainChannels.ts";
import { startBridge } from "./startBridge.ts";

export default function start(shell: BridgeShell): void {
  // The service's address stands in the document, which is parsed only after this script and before the page's own.
  document.addEventListener("readystatechange", () => startBridgeErrorReporting(mainChannels(shell)), { once: true });
  startBridge(shell, { error: logAt("error"), warn: logAt("warn"), info: logAt("info"), debug: logAt("debug") });
}

/** The console leads to the main log, but of an object only the first few fields would arrive. */
function logAt(level: LogLevel) {
  return (message: string, ...details: unknown[]) =>
    console[level](message, ...details.map((detail) => JSON.stringify(detail)));
}
