/*
 * Lets the user save a backup of the device's data and shows beforehand how large it would be. A
 * click first asks isWorkRunning; if work would be cut off, InterruptionDialog comes in between,
 * otherwise runExport starts at once. Whether an export is running is read from the store beside
 * runExport, not from this component, so the busy button and the locked switch survive a rebuilt
 * page. The switch's choice feeds both the estimate and the export.
 */
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { useState } from "react";
import { formatByteSize } from "../../../files/formatByteSize.ts";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { backupTexts } from "../../../shell/backup/backupTexts.ts";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Switch } from "../../../ui-kit/controls/Switch.tsx";
import { useReading } from "../useReading.ts";
import { InterruptionDialog } from "./InterruptionDialog.tsx";
import { isWorkRunning } from "./isWorkRunning.ts";
import { runExport, useRunningExport } from "./runExport.ts";
import { TransferBlock } from "./TransferBlock.tsx";

export function ExportBlock() {
  const { t } = useTranslation("settings");
  const textOf = useTexts(backupTexts);
  const running = useRunningExport((state) => state.running);
  // The initial value is read on mount alone: a page rebuilt during an export without downloads
  // shows the switch off again, and with none running it starts on.
  const [includeDownloads, setIncludeDownloads] = useState(running?.includeDownloads ?? true);
  const [isAsking, setIsAsking] = useState(false);

  // The check comes before the file chooser, which runExport opens. Two quick clicks can't run two
  // exports side by side, since runExport turns down a call while one is running.
  async function exportUnlessBusy(): Promise<void> {
    if (await isWorkRunning()) setIsAsking(true);
    else await runExport(includeDownloads);
  }

  // Closes the question first, or it would stay open over the whole export. The promise can be
  // dropped because runExport reports its own failures.
  function exportAnyway(): void {
    setIsAsking(false);
    void runExport(includeDownloads);
  }

  return (
    <TransferBlock title={t("exportDeviceData")} description={t("exportDeviceDataDescription")}>
      <p className="text-muted-foreground">{textOf("ownFilesStay")}</p>
      <Switch checked={includeDownloads} disabled={running !== null} onChange={setIncludeDownloads}>
        {t("includeDownloads")}
      </Switch>
      <Estimate includeDownloads={includeDownloads} />
      <Button loading={running !== null} onClick={exportUnlessBusy}>
        <DownloadSimpleIcon aria-hidden size={16} />
        {t("createBackup")}
      </Button>
      {isAsking && <InterruptionDialog onConfirm={exportAnyway} onCancel={() => setIsAsking(false)} />}
    </TransferBlock>
  );
}

function Estimate({ includeDownloads }: { includeDownloads: boolean }) {
  const { t } = useTranslation("settings");
  const scan = () => window.dataTransferAPI.scanExport({ includeDownloads });
  // The choice is part of the key, so that the estimates with and without downloads aren't mixed
  // up. Below, a failure is tested before the value, so no old estimate is shown as if it still
  // held.
  const { value: estimate, status } = useReading(["export-estimate", includeDownloads], scan, { keepsPrevious: true });
  return (
    <div className="w-full rounded-md bg-gray-50 px-3 py-2 text-muted-foreground">
      {status === "failed" ? (
        t("backupExportEstimateUnavailable")
      ) : estimate ? (
        <>
          <p className="text-foreground">
            {t("backupExportEstimate", {
              accounts: estimate.accountCount,
              companies: estimate.companyCount,
              files: estimate.fileCount,
              size: formatByteSize(estimate.totalBytes, { kilobyteDecimals: 0 }),
            })}
          </p>
          <p className="text-xs">
            {t("backupExportEstimateDetail", {
              profiles: estimate.browserProfileCount,
              downloads: estimate.downloadFileCount,
            })}
          </p>
        </>
      ) : (
        <LoadingState className="h-9 py-0" />
      )}
    </div>
  );
}
