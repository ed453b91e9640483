/*
 * Shows the restore in two steps: choose a file, then confirm the preview and import. The state
 * lives in useBackupRestore, and the dialog derives its step, buttons and locks from that one
 * status. A state that carries a preview is step two; without one the dialog is at step one, also
 * while a file is being validated. Once the import runs, the ways out are shut until it fails or
 * the app restarts.
 */
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Checkbox } from "../../ui-kit/controls/Checkbox.tsx";
import { Input } from "../../ui-kit/controls/Input.tsx";
import { Dialog } from "../../ui-kit/overlays/Dialog.tsx";
import { backupTexts } from "./backupTexts.ts";
import { useBackupRestore, type VerifiedBackup } from "./useBackupRestore.ts";

export function RestoreBackupDialog({ open, onClose }: { open: boolean; onClose(): void }) {
  const { t } = useTranslation("common");
  const { state, pick, setConfirmed, importAndRestart, reset } = useBackupRestore(t);
  // The states "verified", "confirmed" and "importing" carry a preview. Choosing another file
  // therefore leads back to step one as soon as its validation starts, and the old preview is gone
  // even if the new file is refused.
  const backup = "preview" in state ? state : null;
  // Nothing can call the import back, so nothing on screen may look as if it did.
  const isImporting = state.status === "importing";

  // The reset retires a pick or preview still under way, so a late answer can't fill the dialog
  // when it is opened again.
  function close(): void {
    reset();
    onClose();
  }

  // Escape, a press outside, the corner button and Cancel are blocked separately during an import.
  // A new way to close needs the same condition, because close() would put the state back to empty
  // while the main process goes on importing.
  return (
    <Dialog.Root open={open} onOpenChange={close} closeOnEscape={!isImporting} disablePointerDismissal={isImporting}>
      <Dialog.Backdrop />
      <Dialog.Popup className="max-w-128">
        {!isImporting && <Dialog.Close aria-label={t("cancel")} />}
        <Dialog.Header>
          <Dialog.Title>{t("restoreBackupTitle")}</Dialog.Title>
        </Dialog.Header>
        <Dialog.Description>{t("restoreBackupDescription")}</Dialog.Description>
        <Steps current={backup ? 2 : 1} />
        {backup ? (
          <BackupConfirmation backup={backup} onChangeFile={pick} onConfirm={setConfirmed} />
        ) : (
          <p>{t("restoreBackupSelectDescription")}</p>
        )}
        <Dialog.Footer>
          <Button variant="outline" disabled={isImporting} onClick={close}>
            {t("cancel")}
          </Button>
          {backup ? (
            <Button disabled={state.status !== "confirmed"} loading={isImporting} onClick={importAndRestart}>
              {t("restoreAndRestart")}
            </Button>
          ) : (
            <Button loading={state.status === "validating"} onClick={pick}>
              {t("selectBackup")}
            </Button>
          )}
        </Dialog.Footer>
      </Dialog.Popup>
    </Dialog.Root>
  );
}

/**
 * The number is both what is shown and the end of the text key, so step 2 reads
 * "restoreBackupStep2". A further step needs a text of that name and a wider type for current.
 */
function Steps({ current }: { current: 1 | 2 }) {
  const { t } = useTranslation("common");
  return (
    <ol aria-label={t("restoreBackupSteps")} className="my-4 flex gap-2 border-t pt-4 text-muted-foreground">
      {([1, 2] as const).map((step) => (
        <li
          key={step}
          aria-current={step === current ? "step" : undefined}
          className="flex items-center gap-2 aria-[current]:font-semibold aria-[current]:text-foreground"
        >
          {step > 1 && <CaretRightIcon aria-hidden size={12} weight="bold" className="text-gray-500" />}
          {step}. {t(`restoreBackupStep${step}`)}
        </li>
      ))}
    </ol>
  );
}

/**
 * The parent owns the state; onConfirm receives the checkbox's new value, and unticking takes
 * "confirmed" back to "verified".
 */
interface BackupConfirmationProps {
  backup: VerifiedBackup;
  onChangeFile(): void;
  onConfirm(confirmed: boolean): void;
}

/**
 * The box is ticked in any status but "verified", so it stays ticked, though disabled, while
 * importing. The status line remains mounted even when it has nothing to say, as in "confirmed":
 * its minimum height keeps the layout still, and screen readers announce changes in a region they
 * already know.
 */
function BackupConfirmation({ backup: { status, file, preview }, onChangeFile, onConfirm }: BackupConfirmationProps) {
  const { t } = useTranslation("common");
  const textOf = useTexts(backupTexts);
  const { accountCount: accounts, companyCount: companies, fileCount: files, skippedSymlinkCount: count } = preview;
  const isImporting = status === "importing";
  return (
    <div className="flex flex-col gap-2">
      <div className="flex gap-2">
        <Input readOnly aria-label={t("backupFile")} placeholder={t("backupFile")} value={file.displayName} />
        <Button variant="outline" disabled={isImporting} onClick={onChangeFile}>
          {t("changeBackup")}
        </Button>
      </div>
      <p className="text-muted-foreground">{t("backupPreviewSummary", { accounts, companies, files })}</p>
      {preview.missingAccountIds.length > 0 && <p className="text-warning">{textOf("lacksAccounts")}</p>}
      {count > 0 && <p className="text-warning">{t("backupSkippedSymlinks", { count })}</p>}
      <Checkbox
        className="mt-2 items-start *:first:mt-0.5"
        checked={status !== "verified"}
        disabled={isImporting}
        onChange={onConfirm}
      >
        {t("confirmBackupReplacement")}
      </Checkbox>
      <p role="status" className="min-h-4 pl-6 text-muted-foreground text-xs">
        {status === "verified" && t("restoreBackupConfirmHint")}
        {isImporting && t("backupImportPreparingRestart")}
      </p>
    </div>
  );
}
