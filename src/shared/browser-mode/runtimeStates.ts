import type { RuntimeTarget } from "@korvane/protocol";
import type { PluginRun } from "./PluginRun.ts";

/** A runtime without such a record is idle. */
export interface BrowserRuntimeState {
  target: RuntimeTarget;
  status: "launching" | "running" | "closing";
  /** Of a store's local proxy, from "running" on. */
  port?: number;
}

export interface BrowserModeSnapshot {
  /** In the order of their launches. */
  runtimes: BrowserRuntimeState[];
  /** Of the current company; a store's last one stays after its close. */
  pluginRuns: PluginRun[];
}

/** Why the service ended a running store. */
export type BackendCloseReason = "SESSION_LIMIT_EXCEEDED" | "PERMISSION_REVOKED" | "PROXY_DEVICE_CHANGED";

/** The answer when the cookies kept for a store can't be fetched: give the launch up, or go on without them. */
export type CookieDecision = "cancel" | "continue";

export type LaunchTriggerSource = "manual_click" | "agent_auto_open";

/** In the order in which a store passes them; the direct browser passes the last two. */
export type LaunchStage =
  | "requesting-permission"
  | "preparing-browser-plugins"
  | "syncing-browser-data"
  | "starting-secure-tunnel"
  | "checking-browser-kernel"
  | "launching-browser";

export type RuntimeCloseSource =
  | "user_request"
  | "agent_request"
  | "extension_last_tab"
  | "native_window_closed"
  | "backend_policy"
  | "profile_clear"
  | "application_shutdown"
  | "process_exit";
