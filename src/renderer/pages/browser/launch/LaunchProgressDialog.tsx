import { runtimeStoreKey } from "@korvane/protocol";
import { useState, useSyncExternalStore } from "react";
import type { BrowserStoreEntry } from "#shared/browser-mode/BrowserStoreEntry.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useDelayedFlag } from "../../../ui-kit/feedback/useDelayedFlag.ts";
import { isTextInUse } from "../../../ui-kit/fieldInUse.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { useCookieQuestions } from "../cookies/useCookieQuestions.ts";
import type { RuntimesView } from "../runtimes/RuntimesView.ts";
import { requestClose, requestLaunch } from "../runtimes/runtimeRequests.ts";
import { storeNameOf } from "../stores/storeDescriptions.ts";
import { LaunchReport } from "./LaunchReport.tsx";
import { activeProgressOf, failedProgressOf } from "./launchSteps.ts";

interface LaunchProgressDialogProps {
  view: RuntimesView;
  stores: readonly BrowserStoreEntry[];
  /**
   * A dialog covers the whole window, and takes the keys. The agent also launches browsers while the user is on another
   * page, or writes.
   */
  isPageActive: boolean;
  onDismissFailure(): void;
}

/** A quicker launch shows no dialog. */
const LAUNCH_PROGRESS_DELAY_MS = 400;

export function LaunchProgressDialog({ view, stores, isPageActive, onDismissFailure }: LaunchProgressDialogProps) {
  const { t } = useTranslation("browser");
  const isSlow = useDelayedFlag(activeProgressOf(view) !== null, LAUNCH_PROGRESS_DELAY_MS);
  // Opening later than that question, this dialog would cover it.
  const isAskingForCookies = useCookieQuestions(({ storeIds }) => storeIds.length > 0);
  const isWriting = useSyncExternalStore(afterEachPress, isTextInUse);
  const news = view.failure ?? (isSlow ? activeProgressOf(view) : null);
  const isWelcome = news !== null && (view.ownLaunches.get(runtimeStoreKey(news.target)) || !isWriting);
  const open = isPageActive && isWelcome && !isAskingForCookies;
  // While the dialog fades, it goes on showing what it showed last.
  const [shown, setShown] = useState(view);
  if (open && shown !== view) setShown(view);

  const { failure } = shown;
  const progress = failedProgressOf(shown) ?? activeProgressOf(shown);
  if (!progress) return null;
  const { target } = progress;
  const name = target.kind === "store" ? storeNameOf(stores, target.storeId) : t("browserLaunchStandardBrowser");

  function retry() {
    onDismissFailure();
    requestLaunch(target);
  }

  return (
    <Dialog
      open={open}
      closeOnEscape={false}
      title={t(failure ? "browserLaunchFailedTarget" : "browserLaunchOpeningTarget", { target: name })}
      cancelText={t(failure ? "close" : "cancelLaunch")}
      onCancel={failure ? onDismissFailure : () => requestClose(target)}
      confirmText={t("browserLaunchRetry")}
      onConfirm={failure ? retry : undefined}
    >
      <LaunchReport progress={progress} failure={failure} />
    </Dialog>
  );
}

/** A text that was sent or left is so by the end of a key or click. */
function afterEachPress(look: () => void): () => void {
  const ending = new AbortController();
  for (const end of ["keyup", "click"]) addEventListener(end, look, { signal: ending.signal });
  return () => ending.abort();
}
