/*
 * Carries out an export and reports how it ended. runExport marks it as running in a store, lets
 * the user choose a file, gathers the renderer's preferences and hands all of it to the bridge.
 * What the result says was left out is turned into one text, whose weight decides between a toast
 * and a dialog.
 */
import { create } from "zustand";
import type { ExportResult } from "#shared/dataTransfer/backupExport.ts";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { bindTranslate, currentLanguage } from "../../../i18n/i18n.ts";
import { describeBackupExportFailure, showBackupFailure } from "../../../shell/backup/backupFailures.ts";
import { backupTexts } from "../../../shell/backup/backupTexts.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { collectRendererPreferences } from "./collectRendererPreferences.ts";

interface RunningExport {
  includeDownloads: boolean;
}

/** Null when none is running. An export restarts the agent, and with it every page: this outlives them. */
export const useRunningExport = create<{ running: RunningExport | null }>(() => ({ running: null }));

const t = bindTranslate("settings");
/**
 * A function, so that the language is looked up when a text is needed, not once at load.
 */
const inLanguage = () => textLookup(backupTexts, currentLanguage());
const MAX_NAMED_LINKS = 3;

/** From the choice of a file to how it ended. */
export async function runExport(includeDownloads: boolean): Promise<void> {
  // No await stands between this test and the mark below, so two calls can't both get through.
  if (useRunningExport.getState().running) return;
  useRunningExport.setState({ running: { includeDownloads } });
  try {
    const file = await window.dataTransferAPI.pickExportPath();
    // No file was chosen. The finally block still clears the mark.
    if (!file) return;
    const rendererPreferences = collectRendererPreferences();
    const request = { backupPathId: file.id, includeDownloads, rendererPreferences };
    const exported = await window.dataTransferAPI.exportData(request);
    const omissions = describeOmissions(exported);
    const title = t("backupCreatedPartialTitle");
    // A backup that lacks a company gets a dialog, other omissions a warning toast.
    if (!omissions) toast.success(t("backupCreated"));
    else if (exported.skippedCompanyCount > 0)
      Dialog.warning({ title, children: omissions, confirmText: t("common:close"), onConfirm() {} });
    else toast.warning({ title, description: omissions });
  } catch (error) {
    showBackupFailure(describeBackupExportFailure(error, t));
  } finally {
    // Without this, a failed or abandoned export would block all later ones.
    useRunningExport.setState({ running: null });
  }
}

/** Empty when the backup holds everything. */
function describeOmissions({ skippedFileCount, skippedCompanyCount, skippedLinkTargets }: ExportResult): string {
  // A count of 0 yields false, which the filter below drops. With nothing left out, the joined
  // text is empty.
  const files = skippedFileCount > 0 && t("backupCreatedPartialDescription", { count: skippedFileCount });
  const companies = skippedCompanyCount > 0 && inLanguage()("companiesLeftOut", { count: skippedCompanyCount });
  const links = skippedLinkTargets.length > 0 && describeLinks(skippedLinkTargets);
  return [files, companies, links].filter(Boolean).join(" ");
}

function describeLinks(all: string[]): string {
  // Five links give the first three and an ellipsis, while the count still says 5.
  const named = all.slice(0, MAX_NAMED_LINKS).join(", ");
  const targets = all.length > MAX_NAMED_LINKS ? `${named}, …` : named;
  return inLanguage()("linksLeftOut", { count: all.length, targets });
}
