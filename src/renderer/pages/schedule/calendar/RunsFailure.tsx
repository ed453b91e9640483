import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { scheduleTexts } from "../scheduleTexts.ts";

/** One line, where a week's runs are missing. */
export function RunsFailure({ onRetry, className }: { onRetry(): unknown; className?: string }) {
  const { t } = useTranslation("common");
  const texts = useTexts(scheduleTexts);
  return (
    <p role="alert" className={cn("flex items-center justify-center gap-1.5 text-muted-foreground text-xs", className)}>
      <WarningCircleIcon aria-hidden size={14} className="shrink-0 text-destructive" />
      {texts("runsLoadFailed")}
      <button type="button" onClick={() => onRetry()} className="focus-ring rounded-sm font-medium text-primary">
        {t("retry")}
      </button>
    </p>
  );
}
