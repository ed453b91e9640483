import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { UserCircleDashedIcon } from "@phosphor-icons/react/UserCircleDashed";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { openWebAdminPage } from "../../../shell/web-admin/openWebAdminPage.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { WEB_CONSOLE_PATHS } from "./appAccess.ts";

/** In place of the accounts, while none of the application's is the member's. */
export function AccountNotAssignedPanel({ canManageMyApps }: { canManageMyApps: boolean }) {
  const { t } = useTranslation("appstore");
  return (
    <StatusPanel
      icon={<UserCircleDashedIcon />}
      title={t("notAssignedTitle")}
      description={t(canManageMyApps ? "notAssignedAdminDescription" : "notAssignedDescription")}
    >
      {canManageMyApps && (
        <Button variant="outline" size="sm" onClick={() => openWebAdminPage(WEB_CONSOLE_PATHS.myApps)}>
          {t("manageInConsole")}
          <ArrowSquareOutIcon size={16} />
        </Button>
      )}
    </StatusPanel>
  );
}
