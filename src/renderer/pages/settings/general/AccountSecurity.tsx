/*
 * Shows a settings row whose button opens the security page of the web console. Nothing is edited
 * here; the component's one piece of state is whether the page is being opened.
 */
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { openWebAdminPage } from "../../../shell/web-admin/openWebAdminPage.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";

/** Phone, email and password are changed in the web console. */
export function AccountSecurity() {
  const { t } = useTranslation("settings");
  const [isOpening, setOpening] = useState(false);

  async function open(): Promise<void> {
    // The button shows as loading until openWebAdminPage has settled, so that the wait is visible.
    // The second argument is a text in the user's language, handed over because the helper isn't
    // tied to these settings.
    setOpening(true);
    await openWebAdminPage("/app/account/security", t("loginStateSyncFailedPleaseCompleteLoginInBrowser"));
    setOpening(false);
  }

  return (
    <div className="flex items-center gap-4">
      <div className="min-w-0 flex-1">
        <h3 className="font-medium">{t("accountSecurity")}</h3>
        <p className="text-muted-foreground text-xs">{t("secureYourAccountWithAPhoneNumberEmailAndPassword")}</p>
      </div>
      <Button variant="outline" size="sm" loading={isOpening} onClick={open}>
        {t("manage")}
        <ArrowSquareOutIcon aria-hidden size={14} />
      </Button>
    </div>
  );
}
