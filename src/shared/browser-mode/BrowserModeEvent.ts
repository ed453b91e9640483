import type { RuntimeTarget } from "@korvane/protocol";
import type { BrowserLaunchErrorCode } from "./BrowserModeError.ts";
import type { PluginRun } from "./PluginRun.ts";
import type { BackendCloseReason, LaunchStage, LaunchTriggerSource } from "./runtimeStates.ts";

export type KernelEvent =
  | { type: "kernel:need-download" }
  | { type: "kernel:downloading"; percent: number; message: string }
  | { type: "kernel:extracting" }
  | { type: "kernel:ready"; version: string; platform: string };

type RuntimeEvent =
  | { type: "runtime:launching"; triggerSource: LaunchTriggerSource }
  | { type: "runtime:progress"; stage: LaunchStage }
  | { type: "runtime:running"; port?: number }
  | { type: "runtime:closing" }
  | { type: "runtime:plugins"; run: PluginRun }
  /** A reason tells of a store that the service ended; code and message of a launch that failed. */
  | { type: "runtime:closed"; closeReason?: BackendCloseReason; errorCode?: BrowserLaunchErrorCode; message?: string };

/** What the main window hears of the browsers, one record for each change. */
export type BrowserModeEvent = KernelEvent | (RuntimeEvent & { target: RuntimeTarget });
