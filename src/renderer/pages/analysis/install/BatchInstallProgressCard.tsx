/*
 * Draws the state of an install job as a title, a count and a bar. It keeps no state of its own:
 * the figures come from the job it is given, and closing goes through dismissBatchInstall. The
 * close button appears only once the job is completed, and failures turn the title and bar red
 * only then.
 */
import type { BatchInstallStatus } from "@korvane/protocol";
import { XIcon } from "@phosphor-icons/react/X";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { dismissBatchInstall } from "./templateInstalls.ts";

/** Floats near the window's lower left corner while templates are installed, and for a moment afterwards. */
export function BatchInstallProgressCard({ job }: { job: BatchInstallStatus }) {
  const { t } = useTranslation("analysis");
  const { completed, total, succeeded, failed } = job;
  const isCompleted = job.state === "completed";
  // The divisor is at least 1, so a job with a total of 0 gives 0 percent and not NaN. With 3 of 7
  // done it gives 43.
  const percent = Math.round((completed / Math.max(total, 1)) * 100);

  // Failures are left out of the title until the job is completed. Then 4 succeeded and 1 failed
  // reads as partially complete, and 0 succeeded and 5 failed as failed.
  function title() {
    if (!isCompleted) return t("installationInProgress");
    if (failed === 0) return t("installationComplete");
    return t(succeeded > 0 ? "installationPartiallyComplete" : "installationFailed");
  }

  return (
    <div
      role="status"
      className="surface-sheet fixed bottom-16 left-3 z-popover flex w-72 flex-col gap-2 rounded-lg p-3 text-sm shadow-md"
    >
      <div className="flex h-5 items-center gap-2">
        <span className={cn("min-w-0 flex-1 truncate font-medium", isCompleted && failed > 0 && "text-destructive")}>
          {title()}
        </span>
        {!(isCompleted && failed > 0) && (
          <span className="text-muted-foreground text-xs">{t("installationProgress", { completed, total })}</span>
        )}
        {isCompleted && (
          <IconButton label={t("close")} className="size-5" onClick={dismissBatchInstall}>
            <XIcon size={12} weight="bold" />
          </IconButton>
        )}
      </div>
      <div
        role="progressbar"
        aria-label={t("installationProgressLabel")}
        aria-valuenow={percent}
        className="h-1 overflow-hidden rounded-full bg-gray-150"
      >
        <div
          className={cn(
            "h-full rounded-full bg-primary transition-[width]",
            failed > 0 && isCompleted && "bg-destructive",
          )}
          style={{ width: `${percent}%` }}
        />
      </div>
    </div>
  );
}
