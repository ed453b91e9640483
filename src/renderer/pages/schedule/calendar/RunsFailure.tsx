/*
 * Shows an alert with a retry button in place of runs that couldn't be read; what retrying does is
 * up to the caller.
 */
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { scheduleTexts } from "../scheduleTexts.ts";

interface RunsFailureProps {
  /**
   * The result is ignored, so a query's refetch fits as it is. The button calls it without
   * arguments, which keeps the click event from being taken for refetch options.
   */
  onRetry(): unknown;
  /** Where there is no room for the sentence. */
  isBrief?: boolean;
  /**
   * The timeline passes `h-full` here to center the line in its row.
   */
  className?: string;
}

/** One line, where runs are missing. */
export function RunsFailure({ onRetry, isBrief, className }: RunsFailureProps) {
  const { t } = useTranslation("common");
  const texts = useTexts(scheduleTexts);
  return (
    <p role="alert" className={cn("flex items-center justify-center gap-1.5 text-muted-foreground text-xs", className)}>
      <WarningCircleIcon aria-hidden size={14} className="shrink-0 text-destructive" />
      <span className={cn(isBrief && "sr-only")}>{texts("runsLoadFailed")}</span>
      <button type="button" onClick={() => onRetry()} className="focus-ring rounded-sm font-medium text-primary">
        {t("retry")}
      </button>
    </p>
  );
}
