import type { PluginSlots } from "../../../shell/slots/PluginSlots.ts";
import { pluginHealthQuery } from "./pluginQueries.ts";
import { pluginQueryKeys } from "./pluginQueryKeys.ts";
import { syncPluginUserProfile } from "./syncPluginUserProfile.ts";
import { usePluginInstallFlowStore } from "./usePluginInstallFlowStore.ts";
import { usePluginSyncStatusStore } from "./usePluginSyncStatusStore.ts";

/** What the shell needs to follow the agent's plugin events. */
export const pluginSlots: PluginSlots = {
  usePluginInstallFlowStore,
  usePluginSyncStatusStore,
  pluginQueryKeys,
  pluginHealthQuery,
  syncPluginUserProfile,
};
