/*
 * Shows a source's sync status next to its heading: nothing when idle, an error with a retry
 * button when failed, and otherwise a spinner with its text. `status.kind` decides which, and it
 * also serves as the translation key of the running states, so a new or renamed kind needs a text
 * to match.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import type { SkillGroupSyncStatus } from "./resolveGroupSyncStatus.ts";

interface SourceSyncBadgeProps {
  /** The source's. */
  label: string;
  status: SkillGroupSyncStatus;
  /**
   * The library page passes one shared flag, so a running retry disables the button of every
   * failed source at once.
   */
  isRetrying: boolean;
  onRetry(): void;
}

export function SourceSyncBadge({ label, status, isRetrying, onRetry }: SourceSyncBadgeProps) {
  const { t } = useTranslation("skills");
  if (status.kind === "idle") return null;
  if (status.kind === "failed") {
    return (
      <>
        <Tooltip content={status.error} delay={100}>
          <Badge role="status" variant="error">
            {t("syncFailed")}
          </Badge>
        </Tooltip>
        <Button
          variant="outline"
          size="sm"
          aria-label={t("retrySyncForSource", { source: label })}
          disabled={isRetrying}
          onClick={() => onRetry()}
        >
          {t("retry")}
        </Button>
      </>
    );
  }
  // Rules out "syncing", the one remaining kind without counts, so that `current` and `total` may
  // be read below.
  const hasProgress = status.kind !== "syncing";
  return (
    <Tooltip content={status.tooltip} delay={100}>
      <Badge variant={hasProgress ? "info" : "neutral"}>
        <Spinner className="size-3" />
        {t(status.kind)}
        {hasProgress && ` · ${status.current} / ${status.total}`}
      </Badge>
    </Tooltip>
  );
}
