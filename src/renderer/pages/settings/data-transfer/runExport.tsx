/*
 * Takes an export from the choice of a file to a toast. The running export is held in a store,
 * which keeps a second one out and tells pages the choice it was started with. describeOmissions
 * boils the result down to one text: if it is empty, a success toast follows, otherwise
 * showOmissions puts up a warning that has its own close button.
 */
import { create } from "zustand";
import type { ExportResult } from "#shared/dataTransfer/backupExport.ts";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { bindTranslate, currentLanguage } from "../../../i18n/i18n.ts";
import { describeBackupExportFailure } from "../../../shell/backup/backupFailures.ts";
import { backupTexts } from "../../../shell/backup/backupTexts.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { collectRendererPreferences } from "./collectRendererPreferences.ts";

interface RunningExport {
  includeDownloads: boolean;
}

/** Null when none is running. An export restarts the agent, and with it every page: this outlives them. */
export const useRunningExport = create<{ running: RunningExport | null }>(() => ({ running: null }));

const t = bindTranslate("settings");
const MAX_NAMED = 3;

/** From the choice of a file to the toast that tells how it ended. */
export async function runExport(includeDownloads: boolean): Promise<void> {
  // Tested and marked without an await in between, so of two quick calls the second returns.
  if (useRunningExport.getState().running) return;
  useRunningExport.setState({ running: { includeDownloads } });
  try {
    const file = await window.dataTransferAPI.pickExportPath();
    // Choosing no file ends the export silently; the mark is cleared in the finally block.
    if (!file) return;
    const rendererPreferences = collectRendererPreferences();
    const request = { backupPathId: file.id, includeDownloads, rendererPreferences };
    const omissions = describeOmissions(await window.dataTransferAPI.exportData(request));
    if (omissions) showOmissions(omissions);
    else toast.success(t("backupCreated"));
  } catch (error) {
    toast.error(describeBackupExportFailure(error, t));
  } finally {
    // Runs on success, failure and an early return alike. Otherwise the mark would stay and no
    // further export could start.
    useRunningExport.setState({ running: null });
  }
}

/** Stays until it is closed: whoever relies on the backup has to have read it. */
function showOmissions(omissions: string): void {
  // The description refers to dismiss before it is assigned. That works because it is called on a
  // click, by when toast.warning has returned.
  const dismiss = toast.warning({
    title: t("backupCreatedPartialTitle"),
    duration: 0,
    description: (
      <>
        <p className="select-text">{omissions}</p>
        <Button variant="outline" size="sm" className="mt-2" onClick={() => dismiss()}>
          {t("common:close")}
        </Button>
      </>
    ),
  });
}

/** Empty when the backup holds everything. */
function describeOmissions({ skippedFileCount, skippedCompanyFolders, skippedLinkTargets }: ExportResult): string {
  const tell = textLookup(backupTexts, currentLanguage());
  // One file has a text of its own, more take the counted one, and 0 gives false, which is
  // filtered out at the end.
  const files =
    skippedFileCount === 1
      ? tell("oneFileLeftOut")
      : skippedFileCount > 0 && t("backupCreatedPartialDescription", { count: skippedFileCount });
  // The text gets the full count even if not all names are listed.
  const listed = (key: "companiesLeftOut" | "linksLeftOut", all: string[]) =>
    all.length > 0 && tell(key, { count: all.length, places: namesOf(all) });
  const rest = [listed("companiesLeftOut", skippedCompanyFolders), listed("linksLeftOut", skippedLinkTargets)];
  return [files, ...rest].filter(Boolean).join(" ");
}

/**
 * Four names come out as the first three followed by ", …"; up to three are listed in full.
 */
function namesOf(all: string[]): string {
  const named = all.slice(0, MAX_NAMED).join(", ");
  return all.length > MAX_NAMED ? `${named}, …` : named;
}
