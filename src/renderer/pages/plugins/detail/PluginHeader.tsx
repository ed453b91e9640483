/*
 * Shows the plugin's icon, name, status badge and description, with the buttons that fit its
 * display status. The display status chooses the buttons, while the record's own `state` is what
 * the install and update actions receive. Uninstalling goes through a dialog that this header
 * opens and closes.
 */
import type { PluginRecord } from "@korvane/protocol";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { cancelPluginInstall, installPlugin, updatePlugin } from "../flows/pluginActions.ts";
import type { PluginDisplayStatus } from "../service/pluginStatus.ts";
import { ActionButton } from "./ActionButton.tsx";
import { PluginIcon } from "./PluginIcon.tsx";
import { PluginStatusBadge } from "./PluginStatusBadge.tsx";
import { UninstallDialog } from "./UninstallDialog.tsx";

interface PluginHeaderProps {
  plugin: PluginRecord;
  status: PluginDisplayStatus;
}

export function PluginHeader({ plugin, status }: PluginHeaderProps) {
  // A plugin that isn't installed gets no badge.
  return (
    <header className="flex flex-wrap items-start gap-x-4 gap-y-3">
      <PluginIcon plugin={plugin} />
      <div className="min-w-56 flex-1">
        <div className="flex min-h-7 flex-wrap items-center gap-2">
          <h1 className="wrap-anywhere font-semibold text-xl">{plugin.displayName}</h1>
          {status !== "not-installed" && <PluginStatusBadge status={status} />}
        </div>
        <p className="wrap-anywhere mt-0.5 text-muted-foreground">{plugin.description}</p>
      </div>
      <div className="flex gap-2">
        <Actions plugin={plugin} status={status} />
      </div>
    </header>
  );
}

function Actions({ plugin, status }: PluginHeaderProps) {
  const { t } = useTranslation("plugins");
  const { name, state, displayName } = plugin;
  // Held here because the dialog is mounted only while open, which gives each opening a fresh
  // "uninstalling" flag.
  const [isUninstallOpen, setUninstallOpen] = useState(false);
  // Built once and placed by the four statuses that allow removal. In any other status the dialog
  // disappears along with the button.
  const uninstall = (
    <>
      <Button variant="outline" onClick={() => setUninstallOpen(true)}>
        {t("deactivateButton")}
      </Button>
      {isUninstallOpen && (
        <UninstallDialog name={name} displayName={displayName} onClose={() => setUninstallOpen(false)} />
      )}
    </>
  );
  // There is no default: the cases cover each `PluginDisplayStatus`, and a new status needs its
  // own case here or it gets no buttons.
  switch (status) {
    case "coming-soon":
    // During an update not even the uninstall button is offered.
    case "updating":
      return null;
    case "not-installed":
    case "install-failed":
      // `state` is the raw value from the record, such as "not_installed", and not the hyphenated
      // display status.
      return <ActionButton act={() => installPlugin(name, state)}>{t("installButton")}</ActionButton>;
    case "installing":
      return (
        <ActionButton variant="outline" size="sm" act={() => cancelPluginInstall(name)}>
          {t("cancelInstallButton")}
        </ActionButton>
      );
    case "update-available":
    // After a failed update the same action runs again under a retry label, and the plugin can
    // still be removed.
    case "update-failed":
      return (
        <>
          <ActionButton act={() => updatePlugin(name, state)}>
            {t(status === "update-failed" ? "retryUpdateButton" : "updateButton")}
          </ActionButton>
          {uninstall}
        </>
      );
    case "installed":
    case "pending-auth":
      return uninstall;
  }
}
