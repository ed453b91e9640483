/*
 * Tells that the application can't start and shows the reason as it was given, without translating
 * it. Retrying reloads the page, so the start begins anew and keeps no state from memory.
 */
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import type { BootstrapError } from "../state/AppState.ts";
import { NoticeScreen } from "./NoticeScreen.tsx";

export function FatalScreen({ reason }: { reason: BootstrapError }) {
  const { t } = useTranslation("common");
  return (
    <NoticeScreen
      icon={<WarningCircleIcon className="text-destructive" />}
      title={t("unableToStart")}
      description={reason}
    >
      <Button onClick={() => location.reload()}>{t("retry")}</Button>
    </NoticeScreen>
  );
}
