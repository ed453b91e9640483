import type { RuntimeTarget } from "@korvane/protocol";
import type { BrowserLaunchErrorCode } from "./BrowserModeError.ts";
import type { LaunchStage } from "./runtimeStates.ts";

export type KernelEvent =
  | { type: "kernel:need-download" }
  | { type: "kernel:downloading"; percent: number; message: string }
  | { type: "kernel:extracting" }
  | { type: "kernel:ready"; version: string; platform: string };

type RuntimeEvent =
  | { type: "runtime:launching" }
  | { type: "runtime:progress"; stage: LaunchStage }
  | { type: "runtime:running"; port?: number }
  | { type: "runtime:closing" }
  /** Code and message tell of a launch that failed. */
  | { type: "runtime:closed"; errorCode?: BrowserLaunchErrorCode; message?: string };

/** What the main window hears of the browsers, one record for each change. */
export type BrowserModeEvent = KernelEvent | (RuntimeEvent & { target: RuntimeTarget });
