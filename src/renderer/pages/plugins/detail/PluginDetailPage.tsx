/*
 * Looks up one plugin in the list and shows its details, a "not found" panel, a loading state or a
 * failure with a retry. A list that is already at hand comes before the error check, so a failed
 * refetch doesn't take the details away.
 */
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { getPluginDisplayName } from "../../../shell/plugins/getPluginDisplayName.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { usePluginList } from "../service/pluginQueries.ts";
import { PluginDetails } from "./PluginDetails.tsx";

export function PluginDetailPage({ pluginId }: { pluginId: string }) {
  const { t } = useTranslation("plugins");
  const { data: plugins, dataUpdatedAt, isError, isFetching, refetch } = usePluginList();
  const plugin = plugins?.find(({ name }) => name === pluginId);
  // The `key` remounts the details for another plugin, so local state such as an open uninstall
  // dialog isn't carried over.
  if (plugin) return <PluginDetails key={pluginId} plugin={plugin} listReadAt={dataUpdatedAt} />;
  if (plugins) {
    const title = t("pluginNotFound", { name: getPluginDisplayName(pluginId) });
    return <StatusPanel className="h-full" icon={<PuzzlePieceIcon />} title={title} />;
  }
  // Reached only while there is no list at all.
  if (!isError) return <LoadingState className="h-full" text={t("loadingInstalledPluginStatus")} />;
  return (
    <FailedState className="h-full" title={t("pluginsListLoadFailed")} isRetrying={isFetching} onRetry={refetch} />
  );
}
