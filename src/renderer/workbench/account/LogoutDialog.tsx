/*
 * Asks for confirmation before logging out and stays up while the log-out runs. The owner holds
 * both the open state and the progress, and does the actual work.
 */
import { useTranslation } from "../../i18n/useTranslation.ts";
import { StoresCloseNote } from "../../shell/companies/StoresCloseNote.tsx";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Dialog } from "../../ui-kit/overlays/Dialog.tsx";

interface LogoutDialogProps {
  open: boolean;
  /** Only Cancel closes the dialog then, and the log-out goes on. */
  isLoggingOut: boolean;
  onConfirm(): void;
  onClose(): void;
}

export function LogoutDialog({ open, isLoggingOut, onConfirm, onClose }: LogoutDialogProps) {
  const { t } = useTranslation("common");
  // While logging out, Escape, a click outside and the close button are all switched off, and the
  // confirm button is disabled so that the log-out can't be started twice. There is no trigger
  // inside, so a change reported by the root means closing, and onClose can take it directly.
  return (
    <Dialog.Root
      open={open}
      onOpenChange={onClose}
      closeOnEscape={!isLoggingOut}
      disablePointerDismissal={isLoggingOut}
    >
      <Dialog.Backdrop />
      <Dialog.Popup variant="warning">
        {!isLoggingOut && <Dialog.Close />}
        <Dialog.Header>
          <Dialog.Title>{t("confirmLogOut")}</Dialog.Title>
        </Dialog.Header>
        <Dialog.Description>
          {t("logOutWillStopAllOngoingSessionsAndScheduledTasks")}
          <StoresCloseNote />
        </Dialog.Description>
        <Dialog.Footer>
          <Button variant="outline" onClick={onClose}>
            {t("cancel")}
          </Button>
          <Button data-slot="confirm-logout" loading={isLoggingOut} disabled={isLoggingOut} onClick={onConfirm}>
            {t(isLoggingOut ? "loggingOut" : "confirmLogOutAction")}
          </Button>
        </Dialog.Footer>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
