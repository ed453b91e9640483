import { type PluginRecord, PluginState, type PluginUpdateResponse } from "@korvane/protocol";
import type { PluginFlow } from "./usePluginInstallFlowStore.ts";

/** What a user sees of a plugin. */
export type PluginDisplayStatus =
  | "coming-soon"
  | "not-installed"
  | "installing"
  | "pending-auth"
  | "installed"
  | "update-available"
  | "updating"
  | "install-failed"
  | "update-failed";

const STATUS_OF_STATE = {
  not_installed: "not-installed",
  installing: "installing",
  pending_auth: "pending-auth",
  installed: "installed",
  install_failed: "install-failed",
  updating: "updating",
  updated: "installed",
  update_failed: "update-failed",
} as const satisfies Record<PluginState, PluginDisplayStatus>;

const STATUS_OF_FLOW = { install: "installing", update: "updating", reauthorize: "pending-auth" } as const;

export function toPluginState(state: string, otherwise: PluginState): PluginState {
  return PluginState.catch(otherwise).parse(state);
}

/** The plugin can be used, also during an update and after one that failed. */
export function isPluginInstalledLike({ state }: Pick<PluginRecord, "state">): boolean {
  return ["installed", "updated", "updating", "update_failed"].includes(state);
}

interface PluginStanding {
  plugin: Pick<PluginRecord, "state" | "isPublish">;
  flow?: PluginFlow;
  updateResult?: PluginUpdateResponse;
}

/**
 * The agent's word comes first. A running flow only bridges the time until the agent's list tells of it, and hides that
 * an earlier install has failed.
 */
export function resolvePluginDisplayStatus({ plugin, flow, updateResult }: PluginStanding): PluginDisplayStatus {
  if (plugin.isPublish === 0) return "coming-soon";
  const status = STATUS_OF_STATE[toPluginState(plugin.state, "not_installed")];
  switch (status) {
    case "installing":
    case "pending-auth":
    case "updating":
    case "update-failed":
      return status;
    case "installed":
      if (flow) return STATUS_OF_FLOW[flow.kind];
      return updateResult?.supported && updateResult.upToDate === false ? "update-available" : status;
    case "not-installed":
    case "install-failed":
      return flow ? STATUS_OF_FLOW[flow.kind] : status;
  }
}
