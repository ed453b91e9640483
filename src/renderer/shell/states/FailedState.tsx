/*
 * Fills the place of content that failed to load with an alert panel and a button to try again,
 * leaving the retry itself and its progress to the caller.
 */
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { StatusPanel, type StatusPanelProps } from "../../ui-kit/feedback/StatusPanel.tsx";

interface FailedStateProps extends Pick<StatusPanelProps, "title" | "description" | "className"> {
  /**
   * Called without the click event, so a function with optional parameters can be passed as it is.
   */
  onRetry(): void;
  isRetrying?: boolean;
}

/** Stands in place of what couldn't be loaded. */
export function FailedState({ onRetry, isRetrying, ...texts }: FailedStateProps) {
  const { t } = useTranslation("common");
  return (
    <StatusPanel role="alert" icon={<WarningCircleIcon className="text-destructive" />} {...texts}>
      <Button variant="outline" size="sm" loading={isRetrying} onClick={() => onRetry()}>
        {t("retry")}
      </Button>
    </StatusPanel>
  );
}
