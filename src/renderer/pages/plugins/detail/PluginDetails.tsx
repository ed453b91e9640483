/*
 * Combines the plugin's record with its running flow, the update check and the health check into
 * one display status, and lays out the page's sections by it. The record says what is installed
 * and enabled, while the flow can override what is shown, for example "pending-auth" during a new
 * authorization. The children get the derived status passed down and don't work it out again.
 */
import type { PluginRecord } from "@korvane/protocol";
import { useEffect } from "react";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { usePluginHealth, usePluginUpdate } from "../service/pluginQueries.ts";
import { isPluginInstalledLike, resolvePluginDisplayStatus } from "../service/pluginStatus.ts";
import { syncPluginUserProfile } from "../service/syncPluginUserProfile.ts";
import { usePluginFlow } from "../service/usePluginInstallFlowStore.ts";
import { PluginAuthorization } from "./PluginAuthorization.tsx";
import { PluginCliTool } from "./PluginCliTool.tsx";
import { PluginFacts } from "./PluginFacts.tsx";
import { PluginHeader } from "./PluginHeader.tsx";
import { PluginProgress } from "./PluginProgress.tsx";
import { PluginSkills } from "./PluginSkills.tsx";

interface PluginDetailsProps {
  plugin: PluginRecord;
  /**
   * When the list was last read, in milliseconds; `usePluginFlow` gets it together with the record
   * that came from that read.
   */
  listReadAt: number;
}

export function PluginDetails({ plugin, listReadAt }: PluginDetailsProps) {
  const { name, pluginVersion, cliVersion } = plugin;
  const isInstalled = isPluginInstalledLike(plugin);
  const isActive = isInstalled && plugin.enabled;
  const flow = usePluginFlow(plugin, listReadAt);
  // The update and health checks are enabled only for an installed plugin; until they answer,
  // `data` is undefined.
  const update = usePluginUpdate(name, { enabled: isInstalled }).data;
  const health = usePluginHealth(name, { enabled: isInstalled }).data;
  const status = resolvePluginDisplayStatus({ plugin, flow, updateResult: update });
  // `||` also skips empty strings: with "" for the plugin and "1.4.0" for the tool, the result is
  // "1.4.0".
  const version = pluginVersion || cliVersion || health?.version || "";

  // Depends on the name and a boolean rather than on `plugin`, so a fresh record with the same
  // values doesn't sync the profile again.
  useEffect(() => {
    // A failure is shown with the authorization, and told in a toast.
    if (isInstalled) syncPluginUserProfile({ pluginName: name, queryClient }).catch(() => {});
  }, [name, isInstalled]);

  return (
    <div
      data-plugin-detail={name}
      data-status={status}
      className="page-x h-full space-y-6 overflow-y-auto pt-5 pb-6 text-sm"
    >
      <PluginHeader plugin={plugin} status={status} />
      <PluginProgress pluginName={name} status={status} newVersion={update?.latestVersion} />
      {status !== "coming-soon" && (isInstalled || status === "pending-auth") && (
        <PluginAuthorization plugin={plugin} status={status} flow={flow} />
      )}
      {plugin.enabled && (isActive || status === "pending-auth") && <PluginCliTool plugin={plugin} />}
      <PluginSkills plugin={plugin} isActive={isActive} />
      <PluginFacts plugin={plugin} status={status} version={version} update={update} />
    </div>
  );
}
