import { create } from "zustand";
import { bindTranslate } from "../../../i18n/i18n.ts";
import { describeBackupExportFailure } from "../../../shell/backup/backupFailures.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { collectRendererPreferences } from "./collectRendererPreferences.ts";

interface RunningExport {
  includeDownloads: boolean;
}

/** Null when none is running. An export restarts the agent, and with it every page: this outlives them. */
export const useRunningExport = create<{ running: RunningExport | null }>(() => ({ running: null }));

const t = bindTranslate("settings");

/** From the choice of a file to the toast that tells how it ended. */
export async function runExport(includeDownloads: boolean): Promise<void> {
  if (useRunningExport.getState().running) return;
  useRunningExport.setState({ running: { includeDownloads } });
  try {
    const file = await window.dataTransferAPI.pickExportPath();
    if (!file) return;
    const rendererPreferences = collectRendererPreferences();
    const request = { backupPathId: file.id, includeDownloads, rendererPreferences };
    const { skippedFileCount: count = 0 } = await window.dataTransferAPI.exportData(request);
    if (count > 0) {
      const description = t("backupCreatedPartialDescription", { count });
      toast.warning({ title: t("backupCreatedPartialTitle"), description });
    } else toast.success(t("backupCreated"));
  } catch (error) {
    toast.error(describeBackupExportFailure(error, t));
  } finally {
    useRunningExport.setState({ running: null });
  }
}
