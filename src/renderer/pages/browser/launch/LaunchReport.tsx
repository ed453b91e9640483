import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { StatusIcon } from "../../../ui-kit/feedback/StatusIcon.tsx";
import type { LaunchFailure, LaunchProgress } from "../runtimes/RuntimesView.ts";
import { LaunchDetails, type StepState } from "./LaunchDetails.tsx";
import { launchStepsOf } from "./launchSteps.ts";
import { resolveLaunchFailureMessage } from "./resolveLaunchFailureMessage.ts";

const SEGMENT_COLORS: Record<StepState, string> = {
  Completed: "bg-primary",
  InProgress: "bg-indigo-300",
  Failed: "bg-destructive",
  Pending: "bg-gray-200",
};

/** Where a launch is, or where it stopped and why. */
export function LaunchReport({ progress, failure }: { progress: LaunchProgress; failure: LaunchFailure | null }) {
  const { t } = useTranslation("browser");
  const { labels, current } = launchStepsOf(progress);
  const stateAt = (index: number): StepState => {
    if (index !== current) return index < current ? "Completed" : "Pending";
    return failure ? "Failed" : "InProgress";
  };
  const steps = labels.map((label, index) => ({ label, state: stateAt(index) }));
  return (
    <>
      {!failure && <p>{t("browserLaunchStageCount", { current: current + 1, total: steps.length })}</p>}
      <div aria-hidden className="mt-3 mb-5 flex gap-1">
        {steps.map(({ label, state }) => (
          <span key={label} className={cn("h-1 flex-1 rounded-full", SEGMENT_COLORS[state])} />
        ))}
      </div>
      {failure ? (
        <div role="alert" className="flex gap-2.5 rounded-lg bg-destructive-tint px-4 py-3 text-destructive">
          <StatusIcon status="error" />
          <div className="wrap-anywhere min-w-0 space-y-0.5">
            <p className="font-semibold">{t("browserLaunchFailed")}</p>
            <p>{resolveLaunchFailureMessage(failure)}</p>
            <p>{t("browserLaunchFailedAt", { step: labels[current] ?? "" })}</p>
          </div>
        </div>
      ) : (
        <>
          <p role="status" className="flex items-center gap-3 font-medium text-foreground">
            <Spinner size={20} className="text-primary" />
            {labels[current]}
          </p>
          <div className="mt-1 pl-8">
            {progress.stage === "downloading-browser-kernel" ? (
              <KernelDownload percent={progress.kernelDownloadPercent ?? 0} />
            ) : (
              t("browserLaunchMayTakeTime")
            )}
          </div>
        </>
      )}
      <LaunchDetails steps={steps} />
    </>
  );
}

function KernelDownload({ percent }: { percent: number }) {
  const { t } = useTranslation("browser");
  const label = t("browserLaunchDownloadingKernelLabel");
  return (
    <>
      <p className="flex justify-between text-xs">
        <span>{label}</span>
        <span>{t("browserLaunchProgress", { percent })}</span>
      </p>
      <div role="progressbar" aria-label={label} aria-valuenow={percent} className="mt-1 h-1 rounded-full bg-gray-200">
        <div className="h-full rounded-full bg-primary" style={{ width: `${percent}%` }} />
      </div>
    </>
  );
}
