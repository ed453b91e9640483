import { openChat } from "../../../chat/openers/openChat.ts";
import { translate } from "../../../i18n/i18n.ts";
import { acquireContextLease } from "../../../shell/operations/contextLease.ts";
import { DEFERRED_OBSERVATION } from "../../../shell/operations/observeOperation.ts";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { buildTabInput } from "../../../workbench/open/buildTabInput.ts";
import { openTabInput } from "../../../workbench/open/openTabInput.ts";
import { skillQueryKeys } from "../../skills/service/skillQueryKeys.ts";
import { reloadPlugins } from "../service/pluginQueries.ts";
import { pluginQueryKeys } from "../service/pluginQueryKeys.ts";
import { pluginsService } from "../service/pluginsService.ts";
import { usePluginInstallFlowStore } from "../service/usePluginInstallFlowStore.ts";
import { usePluginSyncStatusStore } from "../service/usePluginSyncStatusStore.ts";
import { PluginTask } from "./PluginTask.ts";
import { setUpInChat } from "./setUpInChat.ts";
import { findWaitingSetupChat } from "./setupChats.ts";

// What a person can do with a plugin. None of these rejects: a failure is told in a toast. `state` is the plugin's own,
// as the agent lists it.

const plugins = pluginsService.withObservation(DEFERRED_OBSERVATION);

export function openPluginDetailTab({ pluginId, title }: { pluginId: string; title: string }): void {
  const origin = { type: "ai", entry: "nav" } as const;
  openTabInput({ ...buildTabInput({ kind: "plugin-detail", params: { pluginId } }), origin, title, icon: "plugins" });
}

/** Opens no chat where the account's authorization in another company will do. */
export function installPlugin(pluginName: string, state: string): Promise<void> {
  return PluginTask.run(pluginName, "install", async (task) => {
    const preflight = await plugins.installPluginPreflight(pluginName);
    if (!task.isCurrent) return;
    if (preflight.outcome === "requires_agent_chat") return setUpInChat(task, "install", state);
    const { accountId, companyId } = task.lease;
    queryClient.setQueryData(pluginQueryKeys.userProfile(accountId, companyId, pluginName), preflight.profile);
    usePluginSyncStatusStore.getState().clear(accountId, companyId, pluginName);
    reloadPlugins(task.lease);
  });
}

export function updatePlugin(pluginName: string, state: string): Promise<void> {
  return PluginTask.run(pluginName, "update", (task) => setUpInChat(task, "update", state));
}

export function reauthorizePlugin(pluginName: string, state: string): Promise<void> {
  return PluginTask.run(pluginName, "reauthorize", async (task) => {
    await stopEarlierChat(task);
    if (task.isCurrent) await setUpInChat(task, "reauthorize", state);
  });
}

export function cancelPluginInstall(pluginName: string): Promise<void> {
  return PluginTask.run(pluginName, "cancelRestore", (task) => remove(task));
}

export function uninstallPlugin(pluginName: string): Promise<void> {
  return PluginTask.run(pluginName, "uninstall", (task) => remove(task, { disableFirst: true }));
}

/** Back to the chat that waits for the user's authorization. */
export function openPluginAuthorizationSession(pluginName: string): void {
  const contextLease = acquireContextLease();
  const sessionId = usePluginInstallFlowStore.getState().flows[pluginName]?.sessionId;
  if (contextLease && sessionId) openChat({ sessionId, contextLease });
  else toast.warning(translate("plugins:pendingAuthSessionNotFound"));
}

/** Goes on where the agent has waited since before a restart or a change of company. Else it begins anew. */
export async function resumeAuthorization(pluginName: string, state: string): Promise<void> {
  const contextLease = acquireContextLease();
  if (!contextLease) return;
  const sessionId = await findWaitingSetupChat(contextLease, pluginName).catch(() => null);
  if (!contextLease.isCurrent()) return;
  if (sessionId) openChat({ sessionId, contextLease });
  else await reauthorizePlugin(pluginName, state);
}

async function remove(task: PluginTask, { disableFirst = false } = {}): Promise<void> {
  const { pluginName, lease } = task;
  await stopEarlierChat(task);
  try {
    if (task.isCurrent && disableFirst) await plugins.setPluginEnabled(pluginName, false);
    if (task.isCurrent) await plugins.setPluginState(pluginName, "not_installed");
  } finally {
    if (task.isCurrent) {
      usePluginInstallFlowStore.getState().markCompleted(pluginName);
      usePluginSyncStatusStore.getState().clear(lease.accountId, lease.companyId, pluginName);
      reloadPlugins(lease);
      // They are read again after each chat turn, but here none may end.
      void queryClient.invalidateQueries({ queryKey: skillQueryKeys.all });
    }
  }
}

/** Whatever keeps it from being stopped also fails the step after this, which tells of it. */
async function stopEarlierChat({ earlierChat }: PluginTask): Promise<void> {
  await earlierChat?.stop().catch(() => {});
}
