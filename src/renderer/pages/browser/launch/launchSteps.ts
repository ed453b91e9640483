import { DIRECT_RUNTIME_KEY, runtimeStoreKey, targetFromStoreId } from "@korvane/protocol";
import { translate } from "../../../i18n/i18n.ts";
import {
  firstProgressOf,
  isSameRuntimeTarget,
  type LaunchProgress,
  type RuntimesView,
  type ShownStage,
} from "../runtimes/RuntimesView.ts";

/** In their order. */
const STEP_TEXTS = {
  "requesting-permission": "browser:browserLaunchRequestingPermission",
  "preparing-browser-plugins": "browser:browserLaunchPreparingPlugins",
  "syncing-browser-data": "browser:browserLaunchSyncingData",
  "starting-secure-tunnel": "browser:browserLaunchStartingTunnel",
  "checking-browser-kernel": "browser:browserLaunchCheckingKernel",
  "downloading-browser-kernel": "browser:browserLaunchDownloadingKernel",
  "unpacking-browser-kernel": "browser:browserLaunchUnpackingKernel",
  "launching-browser": "browser:browserLaunchLaunching",
} as const satisfies Record<ShownStage, string>;

/** The labels of a launch's steps, and the position of the one that it has reached. */
export function launchStepsOf(progress: LaunchProgress): { labels: string[]; current: number } {
  const { target, stage, kernelDownloadPercent: percent, hasUnpackedKernel } = progress;
  const all = Object.keys(STEP_TEXTS) as ShownStage[];
  const stages = all
    .slice(all.indexOf(firstProgressOf(target).stage))
    .filter((step) => step !== "downloading-browser-kernel" || percent !== undefined)
    .filter((step) => step !== "unpacking-browser-kernel" || hasUnpackedKernel);
  return {
    labels: stages.map((step) => translate(STEP_TEXTS[step], { percent: percent ?? 0 })),
    current: Math.max(0, stages.indexOf(stage)),
  };
}

/** Of the launches under way, the one that reported last; failing that, the standard browser's or the oldest. */
export function activeProgressOf({ statuses, progress }: RuntimesView): LaunchProgress | null {
  const isLaunching = (key: string) => statuses.get(key) === "launching";
  if (progress && isLaunching(runtimeStoreKey(progress.target))) return progress;
  const key = [DIRECT_RUNTIME_KEY, ...statuses.keys()].find(isLaunching);
  return key === undefined ? null : firstProgressOf(targetFromStoreId(key));
}

/** How far the failed launch got. */
export function failedProgressOf({ failure, progress }: RuntimesView): LaunchProgress | null {
  if (!failure) return null;
  return isSameRuntimeTarget(progress?.target, failure.target) ? progress : firstProgressOf(failure.target);
}
