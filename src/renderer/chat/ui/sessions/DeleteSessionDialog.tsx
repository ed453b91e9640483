/*
 * Asks for confirmation before a session is deleted, naming it by its title and warning about its
 * files. The dialog is open for as long as it is rendered, so its owner has to stop rendering it
 * when onClose is called.
 */
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { sessionListTexts } from "./sessionListTexts.ts";

interface DeleteSessionDialogProps {
  title: string;
  onConfirm(): void;
  onClose(): void;
}

export function DeleteSessionDialog({ title, onConfirm, onClose }: DeleteSessionDialogProps) {
  const { t } = useTranslation("chat");
  const texts = useTexts(sessionListTexts);
  return (
    <Dialog
      open
      variant="warning"
      title={t("session.delete.title")}
      confirmText={t("session.delete.confirm")}
      confirmButtonVariant="destructive"
      cancelText={t("session.delete.cancel")}
      onOpenChange={onClose}
      onCancel={onClose}
      onConfirm={() => {
        // Closing comes first, so the dialog doesn't wait for whatever the confirmation starts.
        onClose();
        onConfirm();
      }}
    >
      <span className="wrap-anywhere">{t("session.delete.body", { title })}</span>
      <span className="mt-2 block">{texts("deletesFiles")}</span>
    </Dialog>
  );
}
