/*
 * Shows a tool's description and, for a locked tool, a way to get it allowed. Who manages roles
 * gets a button to the web console, and others can unfold a list of the administrators who do. The
 * same resource code decides between the two and selects the people in that list.
 */
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { LockIcon } from "@phosphor-icons/react/Lock";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { openWebAdminPage } from "../../../shell/web-admin/openWebAdminPage.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { MANAGE_ROLES, WEB_CONSOLE_PATHS } from "../access/appAccess.ts";
import { ResourceManagerList } from "../access/ResourceManagerList.tsx";
import { type ApplicationTool, isUnauthorized } from "../service/applicationRecords.ts";

/** What a tool does, and who can allow it. */
export function ToolDialog({ tool, onClose }: { tool: ApplicationTool; onClose(): void }) {
  const { t } = useTranslation("appstore");
  // Undefined while there is no access context, which counts as not being able to manage roles.
  const canManageRoles = useAppState(({ access }) => access.context?.resourceCodes.includes(MANAGE_ROLES));
  const [showsManagers, setShowsManagers] = useState(false);
  // Separate from the notice in the content below, which depends on whether the tool has any
  // `authorization` at all.
  const isLocked = isUnauthorized(tool);

  // Built for every tool but rendered for a locked one only, so the list of managers can't be
  // unfolded for a tool that is already allowed.
  const wayOut = canManageRoles ? (
    <Button variant="outline" size="sm" onClick={() => openWebAdminPage(WEB_CONSOLE_PATHS.roles)}>
      {t("authorizeInAdmin")}
      <ArrowSquareOutIcon size={16} />
    </Button>
  ) : (
    <Button variant="outline" size="sm" aria-expanded={showsManagers} onClick={() => setShowsManagers(!showsManagers)}>
      {t(showsManagers ? "hideAuthorizingAdministrators" : "showAuthorizingAdministrators")}
    </Button>
  );
  // `open` is fixed, so the dialog goes away only when the parent reacts to `onClose` and stops
  // rendering it. Clicks outside don't dismiss it.
  return (
    <Dialog.Root open disablePointerDismissal onOpenChange={onClose}>
      <Dialog.Backdrop />
      <Dialog.Popup>
        <Dialog.Close />
        <Dialog.Header className="flex-row flex-wrap items-center justify-between gap-2">
          <Dialog.Title>
            {tool.toolName}
            {isLocked && (
              <span className="ml-2 inline-flex items-center gap-1 font-normal text-muted-foreground text-xs">
                <LockIcon size={12} />
                {t("toolNotAuthorized")}
              </span>
            )}
          </Dialog.Title>
          {isLocked && wayOut}
        </Dialog.Header>
        <Dialog.Content className="space-y-3">
          {!tool.authorization && <p className="text-xs">{t("toolPermissionUnavailable")}</p>}
          {showsManagers && (
            <div className="border-border border-b pb-3">
              <ResourceManagerList resourceCode={MANAGE_ROLES} />
            </div>
          )}
          <p className="select-text whitespace-pre-wrap">{tool.description}</p>
        </Dialog.Content>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
