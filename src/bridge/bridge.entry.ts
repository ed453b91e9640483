/*
 * Starts the bridge on the given shell, passing the console along.
 */
import type { BridgeShell } from "@korvane/shell/bridge";
import { startBridge } from "./startBridge.ts";

export default function start(shell: BridgeShell): void {
  startBridge(shell, console);
}
