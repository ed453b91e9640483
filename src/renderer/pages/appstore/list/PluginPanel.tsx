/*
 * Lists the chat plugins above the applications and adds a notice when their state can't be had.
 * Built-in records fill the list while there is no answer, so the cards are there from the first
 * render, and each card is told whether the agent has answered.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { usePluginList } from "../../plugins/service/pluginQueries.ts";
import { useChannelErrorReport } from "../service/channelErrors.ts";
import { listCommunicationPlugins } from "./communicationPlugins.ts";
import { PluginConnectionCard } from "./PluginConnectionCard.tsx";

/** Through which chat tools the agent can work. Its failure leaves the rest of the page alone. */
export function PluginPanel() {
  const { t } = useTranslation("appstore");
  const { data, error } = usePluginList();
  // Asked separately from the query's error, because the agent can be in trouble while the last
  // list was read without one.
  const isAgentAway = useAppState(({ agentTrouble }) => agentTrouble !== null);
  useChannelErrorReport("agent", error);
  return (
    <div className="page-x pb-1">
      <div className="grid gap-3 rounded-lg bg-frame p-3 @min-[1000px]:grid-cols-3 @min-[720px]:grid-cols-2">
        {listCommunicationPlugins(data ?? []).map((plugin) => (
          <PluginConnectionCard key={plugin.name} plugin={plugin} isStateKnown={data !== undefined} />
        ))}
      </div>
      {(error || isAgentAway) && (
        <p role="status" className="mt-2 text-muted-foreground text-sm">
          {t("pluginStatusUnavailable")}
        </p>
      )}
    </div>
  );
}
