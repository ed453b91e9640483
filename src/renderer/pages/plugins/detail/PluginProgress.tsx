/*
 * Shows a banner while the plugin is being installed or updated, or when an update is available,
 * and nothing in any other status. Installation can be cancelled from its banner; the update
 * banners have no button, as the header starts the update.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { StatusIcon } from "../../../ui-kit/feedback/StatusIcon.tsx";
import { cancelPluginInstall } from "../flows/pluginActions.ts";
import type { PluginDisplayStatus } from "../service/pluginStatus.ts";
import { ActionButton } from "./ActionButton.tsx";

interface PluginProgressProps {
  pluginName: string;
  status: PluginDisplayStatus;
  /**
   * Undefined until the update check has answered, in which case the headlines leave the version
   * out.
   */
  newVersion: string | undefined;
}

/**
 * The layout shared by the three banners; each adds its own colours.
 */
const BANNER = "flex items-center gap-2.5 rounded-lg px-4 py-3";

/** What goes on with the plugin's files, or could. */
export function PluginProgress({ pluginName, status, newVersion: version }: PluginProgressProps) {
  const { t } = useTranslation("plugins");
  if (status === "installing") {
    return (
      <div role="status" className={`${BANNER} bg-info-tint text-info`}>
        <Spinner />
        <p className="min-w-0 flex-1">{t("installingBannerText")}</p>
        <ActionButton
          variant="ghost"
          size="sm"
          className="-my-1 text-info hover:bg-info/10"
          act={() => cancelPluginInstall(pluginName)}
        >
          {t("cancelInstallButton")}
        </ActionButton>
      </div>
    );
  }
  // `role="status"` has screen readers announce the running work; the banner for an available
  // update doesn't have it.
  if (status === "updating") {
    return (
      <p role="status" className={`${BANNER} bg-info-tint text-info`}>
        <Spinner />
        {version ? t("updatingHeadlineWithVersion", { version }) : t("updatingHeadline")}
      </p>
    );
  }
  // Failed installs and updates end here too, without a banner.
  if (status !== "update-available") return null;
  return (
    <p className={`${BANNER} bg-warning-tint text-warning`}>
      <StatusIcon status="warning" size={16} />
      {version ? t("updateHeadlineWithVersion", { version }) : t("updateHeadline")}
    </p>
  );
}
