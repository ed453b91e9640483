/*
 * Leads through restoring a backup: pick a file, read what it holds, acknowledge the replacement,
 * then import and restart. The steps live in the state of useBackupRestore; this code derives from
 * its status which control is usable. A preview unlocks the switch, the switch unlocks the import
 * button, and a running import locks the first two. Contents sums up the preview and warns where
 * its accounts don't match the signed-in one.
 */
import { ArrowCounterClockwiseIcon } from "@phosphor-icons/react/ArrowCounterClockwise";
import type { BackupPreview } from "#shared/dataTransfer/backupImport.ts";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { backupTexts } from "../../../shell/backup/backupTexts.ts";
import { useBackupRestore } from "../../../shell/backup/useBackupRestore.ts";
import { StoresCloseNote } from "../../../shell/companies/StoresCloseNote.tsx";
import { useSessionScope } from "../../../shell/state/sessionScope.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { Switch } from "../../../ui-kit/controls/Switch.tsx";
import { useRunningExport } from "./runExport.ts";
import { TransferBlock } from "./TransferBlock.tsx";

export function ImportBlock() {
  const { t } = useTranslation("settings");
  const textOf = useTexts(backupTexts);
  // An import started during an export is told to wait, so the status line at the end needs to
  // know of both.
  const isExporting = useRunningExport(({ running }) => running !== null);
  const { state, pick, setConfirmed, importAndRestart } = useBackupRestore(t);
  // Not each state carries a preview, hence the test with "in". Without one, the summary and the
  // note on open stores are hidden and the acknowledgement can't be given.
  const preview = "preview" in state ? state.preview : undefined;
  // Importing follows on confirmed, so the switch has to count both as checked, or it would flip
  // back once the import starts. The button likewise stays enabled but loading.
  const isImporting = state.status === "importing";
  return (
    <TransferBlock title={t("importBackup")} description={t("importBackupDescription")}>
      <div className="w-full">
        <div className="flex gap-2">
          <Input
            readOnly
            aria-label={t("backupFile")}
            placeholder={t("backupFile")}
            value={state.file?.displayName ?? ""}
          />
          <Button variant="outline" loading={state.status === "validating"} disabled={isImporting} onClick={pick}>
            {t("selectBackup")}
          </Button>
        </div>
        <p className="mt-1.5 text-muted-foreground text-xs">{t("backupValidationHint")}</p>
      </div>
      {preview && <Contents preview={preview} />}
      {preview && <StoresCloseNote />}
      <Switch
        className="items-start"
        checked={state.status === "confirmed" || isImporting}
        disabled={!preview || isImporting}
        onChange={setConfirmed}
      >
        {t("confirmBackupReplacement")}
      </Switch>
      <Button
        variant="outline"
        disabled={state.status !== "confirmed" && !isImporting}
        loading={isImporting}
        onClick={importAndRestart}
      >
        <ArrowCounterClockwiseIcon aria-hidden size={16} />
        {t("importAndRestart")}
      </Button>
      <p role="status" className="text-muted-foreground text-xs empty:hidden">
        {isImporting && (isExporting ? textOf("importWaits") : t("backupImportPreparingRestart"))}
      </p>
    </TransferBlock>
  );
}

function Contents({ preview }: { preview: BackupPreview }) {
  const { t } = useTranslation("settings");
  const textOf = useTexts(backupTexts);
  // Without a session scope there is nothing to destructure, so an empty object takes its place
  // and the default applies.
  const { accountId = "" } = useSessionScope() ?? {};
  // The new names are those that the texts expect as parameters, so they can be passed on in
  // shorthand.
  const { accountCount: accounts, companyCount: companies, fileCount: files, skippedSymlinkCount: count } = preview;
  // A backup with 0 accounts belongs to nobody else, so it gets no warning. With 1 account, "a
  // colleague", and another one signed in, it does.
  const isOthers = accounts > 0 && !preview.accountIds.includes(accountId);
  // The user's own account doesn't count here: if just that one is missing, this stays false. With
  // the own one and "another colleague" missing, it is true.
  const lacksColleague = preview.missingAccountIds.some((id) => id !== accountId);
  return (
    <div className="w-full rounded-md bg-gray-50 px-3 py-2 text-muted-foreground">
      <p className="text-foreground">{t("backupPreviewSummary", { accounts, companies, files })}</p>
      <p>{t(preview.requiresReplace ? "backupReplacesCurrent" : "backupRestoresEmpty")}</p>
      {isOthers && <p className="text-warning">{textOf("othersBackup")}</p>}
      {lacksColleague && <p className="text-warning">{textOf("lacksAccounts")}</p>}
      {count > 0 && <p className="text-warning">{t("backupSkippedSymlinks", { count })}</p>}
    </div>
  );
}
