/*
 * Shows a warning with a way out and a way on, and leaves the decision to its owner. It has no
 * state: it is open for as long as it is rendered, so both callbacks must see to its removal.
 */
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { backupTexts } from "../../../shell/backup/backupTexts.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";

/** Asks before an export that ends running work. */
export function InterruptionDialog({ onConfirm, onCancel }: { onConfirm(): void; onCancel(): void }) {
  // As the dialog starts open, a change can only mean closing, which is why onOpenChange counts as
  // a cancel.
  const { t } = useTranslation("common");
  const textOf = useTexts(backupTexts);
  return (
    <Dialog.Root open onOpenChange={onCancel}>
      <Dialog.Backdrop />
      <Dialog.Popup variant="warning">
        <Dialog.Close aria-label={t("close")} />
        <Dialog.Header>
          <Dialog.Title>{textOf("interruptTitle")}</Dialog.Title>
        </Dialog.Header>
        <Dialog.Description>{textOf("interruptBody")}</Dialog.Description>
        <Dialog.Footer>
          <Button variant="outline" onClick={onCancel}>
            {t("cancel")}
          </Button>
          <Button onClick={onConfirm}>{textOf("interruptConfirm")}</Button>
        </Dialog.Footer>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
