import { XIcon } from "@phosphor-icons/react/X";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import { StatusIcon } from "../../ui-kit/feedback/StatusIcon.tsx";

interface PluginIssueBannerProps {
  storeName: string;
  plugins: string[];
  onClose(): void;
}

export function PluginIssueBanner({ storeName, plugins, onClose }: PluginIssueBannerProps) {
  const { t } = useTranslation("browser");
  return (
    <div role="alert" className="flex gap-2.5 rounded-lg bg-warning-tint py-3 pr-2 pl-4 text-sm text-warning">
      <StatusIcon status="warning" />
      <div className="wrap-anywhere min-w-0 flex-1">
        <p className="font-semibold">{t("pluginUnavailableInEnvironment", { target: storeName })}</p>
        <p className="mt-0.5">{t("pluginUnavailableSummary", { plugins: plugins.join(", ") })}</p>
        <p>{t("pluginRetryNextLaunch")}</p>
      </div>
      <IconButton label={t("close")} className="-mt-1 text-warning hover:bg-warning/10" onClick={onClose}>
        <XIcon size={16} />
      </IconButton>
    </div>
  );
}
