import { translate } from "../../../i18n/i18n.ts";
import { DEFERRED_OBSERVATION } from "../../../shell/operations/observeOperation.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { skillsService } from "../../skills/service/skillsService.ts";
import { reloadPlugins } from "../service/pluginQueries.ts";
import { toPluginState } from "../service/pluginStatus.ts";
import { pluginsService } from "../service/pluginsService.ts";
import { type PluginFlowKind, usePluginInstallFlowStore } from "../service/usePluginInstallFlowStore.ts";
import { usePluginSyncStatusStore } from "../service/usePluginSyncStatusStore.ts";
import type { PluginTask } from "./PluginTask.ts";
import { pluginSetupMessage } from "./pluginSetupMessage.ts";
import { rememberSetupChat } from "./setupChats.ts";
import { type ChatFlowNews, startChatFlow } from "./startChatFlow.ts";

/** The state that the agent is told at the start, and the one to go back to from a state that nobody knows. */
const STATES = {
  install: { atWork: "installing", otherwise: "not_installed" },
  update: { atWork: "updating", otherwise: "installed" },
  reauthorize: { atWork: "pending_auth", otherwise: "installed" },
} as const;

const flows = usePluginInstallFlowStore.getState;
const skills = skillsService.withObservation(DEFERRED_OBSERVATION);
const plugins = pluginsService.withObservation(DEFERRED_OBSERVATION);

/** Has the agent set the plugin up in a new chat, and follows it. The agent's own word on the plugin always holds. */
export async function setUpInChat(task: PluginTask, kind: PluginFlowKind, stateBefore: string): Promise<void> {
  const { pluginName, lease } = task;
  const { atWork, otherwise } = STATES[kind];
  task.enter("build_input");
  const { skillId, content } = pluginSetupMessage(pluginName, kind);
  if (!(await isSkillThere(skillId))) {
    if (task.isCurrent) toast.warning(translate("plugins:setupSkillNotReady"));
    return;
  }
  if (!task.isCurrent) return;
  flows().start(pluginName, kind);
  usePluginSyncStatusStore.getState().clear(lease.accountId, lease.companyId, pluginName);
  try {
    task.enter("apply_state");
    await plugins.setPluginState(pluginName, atWork);
    if (!task.isCurrent) return;
    flows().markStateSet(pluginName);
    reloadPlugins(lease);
    task.enter("open_chat");
    task.chat = startChatFlow({ content, sessionMode: "plugin_install", contextLease: lease, onChange: follow });
  } catch (error) {
    task.fail(error);
    await rollBack();
  }

  function follow({ sessionId, sessionStatus }: ChatFlowNews): void {
    if (sessionId && !flows().flows[pluginName]?.sessionId) {
      flows().bindSession(pluginName, sessionId);
      rememberSetupChat(lease, pluginName, sessionId);
    }
    flows().syncSessionStatus(pluginName, sessionStatus);
    // After a chat that has completed, the agent's list or an event of its tells the outcome.
    if (sessionStatus === "failed" || sessionStatus === "interrupted") void rollBack();
  }

  /** Gives the plugin back the state that it had, unless the agent has got further. */
  async function rollBack(): Promise<void> {
    const stateToRestore = toPluginState(stateBefore, otherwise);
    try {
      const listed = (await plugins.listPlugins()).find(({ name }) => name === pluginName);
      if (task.isCurrent && listed?.state === atWork && atWork !== stateToRestore) {
        await plugins.setPluginState(pluginName, stateToRestore);
      }
    } catch (error) {
      task.report(error, { operation: "rollback", stage: "restore_state", code: "PLUGIN_ROLLBACK_FAILED" });
    }
    if (!task.isCurrent) return;
    flows().markCompleted(pluginName);
    reloadPlugins(lease);
  }
}

/** The first sync may not have brought it yet. */
async function isSkillThere(skillId: string): Promise<boolean> {
  try {
    await skills.getSkillDetail(skillId);
    return true;
  } catch (error) {
    if (Object(error).code === "NOT_FOUND") return false;
    throw error;
  }
}
