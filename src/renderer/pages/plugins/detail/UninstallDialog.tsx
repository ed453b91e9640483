/*
 * Asks for confirmation, runs the uninstall and closes itself only when that has finished. While
 * it runs, the confirm button is disabled and every way of closing is ignored.
 */
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { uninstallPlugin } from "../flows/pluginActions.ts";

interface UninstallDialogProps {
  name: string;
  displayName: string;
  onClose(): void;
}

/** Stays until the plugin is gone. */
export function UninstallDialog({ name, displayName, onClose }: UninstallDialogProps) {
  const { t } = useTranslation("plugins");
  const [isUninstalling, setUninstalling] = useState(false);
  // Serves both the Cancel button and the dialog's own closing, such as Escape.
  const close = () => !isUninstalling && onClose();

  async function uninstall() {
    // Set before the wait, so a second confirmation can't start. Nothing sets it back: `onClose`
    // is expected to unmount the dialog.
    setUninstalling(true);
    await uninstallPlugin(name);
    onClose();
  }

  return (
    <Dialog
      open
      variant="warning"
      title={t("confirmUninstallTitle", { pluginName: displayName })}
      onOpenChange={close}
      closeable
      cancelText={t("cancel")}
      onCancel={close}
      confirmText={t(isUninstalling ? "uninstallingAction" : "confirmUninstallAction")}
      confirmButtonVariant="destructive"
      confirmDisabled={isUninstalling}
      onConfirm={uninstall}
    >
      {t("confirmUninstallDescription")}
    </Dialog>
  );
}
