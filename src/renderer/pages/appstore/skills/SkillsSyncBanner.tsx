/*
 * Turns the state of a skill sync into a bar above the cards: a spinner while skills are being
 * fetched, an error with a retry button after a failure, and nothing otherwise.
 */
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import type { SkillsSyncState } from "./bringSkillsUpToDate.ts";

const BAR = "mb-4 flex min-h-11 items-center gap-2 rounded-lg px-4 py-2";

export function SkillsSyncBanner({ state, onRetry }: { state: SkillsSyncState; onRetry(): void }) {
  const { t } = useTranslation("appstore");
  switch (state) {
    case "refreshing":
      return (
        <div role="status" className={`${BAR} bg-info-tint text-info`}>
          <Spinner />
          {t("skillsUpdating")}
        </div>
      );
    // An alert is announced at once, while the "status" role above waits for a pause in what a
    // screen reader is saying.
    case "failed":
      return (
        <div role="alert" className={`${BAR} bg-destructive-tint text-destructive`}>
          <WarningCircleIcon size={16} />
          {t("skillsUpdateFailed")}
          <Button variant="ghost" size="sm" onClick={onRetry}>
            <ArrowClockwiseIcon size={16} />
            {t("retry")}
          </Button>
        </div>
      );
    // "checking" stays silent so that a check which finds matching skills doesn't flash a bar.
    case "idle":
    case "checking":
    case "ready":
      return null;
  }
}
