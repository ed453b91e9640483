import type { PluginUserProfileSyncResponse } from "@korvane/protocol";
import type { QueryClient } from "@tanstack/react-query";
import { translate } from "../../../i18n/i18n.ts";
import { acquireContextLease, type ContextLease } from "../../../shell/operations/contextLease.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { pluginQueryKeys } from "./pluginQueryKeys.ts";
import { pluginsService } from "./pluginsService.ts";
import { usePluginSyncStatusStore } from "./usePluginSyncStatusStore.ts";

interface ProfileSyncRequest {
  pluginName: string;
  queryClient: QueryClient;
  contextLease?: ContextLease | null;
}

const WARNING_MS = 6000;

/**
 * Has the agent read whose account the plugin acts for, and shows the answer. Null when that is under way
 * already, or the agent doesn't serve this company. A failure is told to the user, and then rejects.
 */
export async function syncPluginUserProfile(
  request: ProfileSyncRequest,
): Promise<PluginUserProfileSyncResponse | null> {
  const { pluginName, queryClient, contextLease: lease = acquireContextLease() } = request;
  if (!lease?.isCurrent()) return null;
  const { accountId, companyId } = lease;
  const { statusOf, markSyncing, markFailed, clear } = usePluginSyncStatusStore.getState();
  if (statusOf(accountId, companyId, pluginName).status === "syncing") return null;
  markSyncing(accountId, companyId, pluginName);
  try {
    const answer = await pluginsService.setPluginUserProfile(pluginName);
    if (!lease.isCurrent()) return answer;
    const { userName, email, avatarUrl } = answer;
    queryClient.setQueryData(pluginQueryKeys.userProfile(accountId, companyId, pluginName), {
      userName,
      email,
      avatarUrl,
    });
    clear(accountId, companyId, pluginName);
    return answer;
  } catch (error) {
    if (!lease.isCurrent()) throw error;
    const given = error instanceof Error ? error.message : "";
    const message = given.trim() ? given : translate("plugins:profileSyncFailedUnknown");
    markFailed(accountId, companyId, pluginName, message);
    // The agent's event about the same matter has a warning of its own.
    if (!/authorization invalid/i.test(given)) {
      toast.warning({
        title: translate("plugins:profileSyncFailedTitle"),
        description: message,
        duration: WARNING_MS,
      });
    }
    throw error;
  }
}
