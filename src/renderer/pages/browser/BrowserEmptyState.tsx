/*
 * Fills the browser page when there are no environments to list. Administrators get a text of
 * their own and a button to the web console, and for them the direct browser becomes the
 * secondary, outlined choice. Others have the direct browser as the main button.
 */
import { BrowsersIcon } from "@phosphor-icons/react/Browsers";
import { useTranslation } from "../../i18n/useTranslation.ts";
import type { AccessContext } from "../../shell/access/AccessContext.ts";
import { useAppState } from "../../shell/state/useAppStateStore.ts";
import { showOpenFailure } from "../../shell/web-admin/openWebAdminPage.ts";
import { openWebAdmin, webAdminOrigin } from "../../shell/web-admin/webAdminHandoff.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";
import { type DirectBrowserProps, OpenDirectBrowserButton } from "./OpenDirectBrowserButton.tsx";

export function BrowserEmptyState(direct: DirectBrowserProps) {
  const { t } = useTranslation("browser");
  const isAdmin = useAppState(({ access }) => canOpenBrowserAdmin(access.context));
  return (
    <StatusPanel
      className="flex-1"
      icon={<BrowsersIcon />}
      title={t("noBrowserEnvironments")}
      description={t(isAdmin ? "noBrowserEnvironmentAdminDescription" : "noBrowserEnvironmentReadonlyDescription")}
    >
      {isAdmin && (
        <Button size="sm" onClick={() => openStoreAccounts().catch(showOpenFailure)}>
          {t("korvaneAdmin")}
        </Button>
      )}
      <OpenDirectBrowserButton {...direct} size="sm" variant={isAdmin ? "outline" : "default"} />
    </StatusPanel>
  );
}

function canOpenBrowserAdmin(context: AccessContext | null): boolean {
  if (!context) return false;
  const { roles, resourceCodes } = context;
  // Any one of the three is enough: a member with neither role still counts if "workspace:update"
  // is among the resource codes.
  return roles.includes("owner") || roles.includes("admin") || resourceCodes.includes("workspace:update");
}

/**
 * Being async, it also turns an error thrown while the address is built into a rejection, so the
 * caller's `catch` shows both kinds of failure.
 */
async function openStoreAccounts(): Promise<void> {
  await openWebAdmin(`${webAdminOrigin()}/app/browser/accounts`);
}
