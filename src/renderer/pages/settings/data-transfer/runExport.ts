import { create } from "zustand";
import type { ExportResult } from "#shared/dataTransfer/backupExport.ts";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { bindTranslate, currentLanguage } from "../../../i18n/i18n.ts";
import { describeBackupExportFailure } from "../../../shell/backup/backupFailures.ts";
import { backupTexts } from "../../../shell/backup/backupTexts.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { collectRendererPreferences } from "./collectRendererPreferences.ts";

interface RunningExport {
  includeDownloads: boolean;
}

/** Null when none is running. An export restarts the agent, and with it every page: this outlives them. */
export const useRunningExport = create<{ running: RunningExport | null }>(() => ({ running: null }));

const t = bindTranslate("settings");
const MAX_NAMED_LINKS = 3;

/** From the choice of a file to the toast that tells how it ended. */
export async function runExport(includeDownloads: boolean): Promise<void> {
  if (useRunningExport.getState().running) return;
  useRunningExport.setState({ running: { includeDownloads } });
  try {
    const file = await window.dataTransferAPI.pickExportPath();
    if (!file) return;
    const rendererPreferences = collectRendererPreferences();
    const request = { backupPathId: file.id, includeDownloads, rendererPreferences };
    const omissions = describeOmissions(await window.dataTransferAPI.exportData(request));
    if (omissions) toast.warning({ title: t("backupCreatedPartialTitle"), description: omissions });
    else toast.success(t("backupCreated"));
  } catch (error) {
    toast.error(describeBackupExportFailure(error, t));
  } finally {
    useRunningExport.setState({ running: null });
  }
}

/** Empty when the backup holds everything. */
function describeOmissions({ skippedFileCount, skippedLinkTargets }: ExportResult): string {
  const files = skippedFileCount > 0 && t("backupCreatedPartialDescription", { count: skippedFileCount });
  const links = skippedLinkTargets.length > 0 && describeLinks(skippedLinkTargets);
  return [files, links].filter(Boolean).join(" ");
}

function describeLinks(all: string[]): string {
  const named = all.slice(0, MAX_NAMED_LINKS).join(", ");
  const targets = all.length > MAX_NAMED_LINKS ? `${named}, …` : named;
  return textLookup(backupTexts, currentLanguage())("linksLeftOut", { count: all.length, targets });
}
