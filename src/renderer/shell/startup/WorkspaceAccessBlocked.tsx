/*
 * Shows a notice in place of the workspace when access to it is refused or couldn't be loaded. The
 * reason picks the translated description and is also printed as it is beneath it. Signing in
 * again, which logs out first, is offered for every reason.
 */
import { LockSimpleIcon } from "@phosphor-icons/react/LockSimple";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { RetryAccessButton } from "../access/RetryAccessButton.tsx";
import { useLogout } from "../sign-in/useLogout.ts";
import type { WorkspaceBlockReason } from "../state/workbenchStatus.ts";
import { NoticeScreen } from "./NoticeScreen.tsx";

/**
 * `reason` indexes this record, so under strict type checks a reason added to
 * `WorkspaceBlockReason` needs a key here, too.
 */
const DESCRIPTION_KEYS = {
  "access-unavailable": "weCouldntLoadYourWorkspaceAccess",
  "access-invalid-response": "weReceivedAnInvalidWorkspaceAccessResponse",
  "account-inactive": "yourAccountIsInactive",
  "member-inactive": "yourMemberAccessIsInactive",
  "company-inactive": "yourCompanyWorkspaceIsInactive",
} as const;

export function WorkspaceAccessBlocked({ reason }: { reason: WorkspaceBlockReason }) {
  const { t } = useTranslation("common");
  const { logOut, isLoggingOut } = useLogout();
  // With "account-inactive" there is no retry, and logging out is the default button; with
  // "access-unavailable" retrying comes first and logging out steps back to the outline.
  const mayPass = reason === "access-unavailable";
  return (
    <NoticeScreen
      icon={<LockSimpleIcon />}
      title={t("accessBlocked")}
      description={
        <>
          <p>{t(DESCRIPTION_KEYS[reason])}</p>
          <p className="mt-1 text-xs">{t("reasonValue", { reason })}</p>
        </>
      }
    >
      {mayPass && <RetryAccessButton />}
      <Button variant={mayPass ? "outline" : "default"} loading={isLoggingOut} disabled={isLoggingOut} onClick={logOut}>
        {t(isLoggingOut ? "loggingOut" : "signInAgain")}
      </Button>
    </NoticeScreen>
  );
}
