/*
 * Tells of a network error and offers a retry, which reloads the page unless the caller gives its
 * own `onReload`. That is called without arguments, so the click event doesn't reach it.
 */
import { WifiSlashIcon } from "@phosphor-icons/react/WifiSlash";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { NoticeScreen } from "./NoticeScreen.tsx";

export function NetworkErrorScreen({ onReload = () => location.reload() }: { onReload?: () => void }) {
  const { t } = useTranslation("common");
  return (
    <NoticeScreen
      className="max-w-55"
      icon={<WifiSlashIcon />}
      title={t("networkError")}
      description={t("pleaseCheckYourNetworkSettings")}
    >
      <Button onClick={() => onReload()}>{t("retry")}</Button>
    </NoticeScreen>
  );
}
