/*
 * Shows a status panel for a child session without a transcript to draw. The variant picks the
 * icon and the text keys, and decides whether the panel is an error that can be reloaded.
 */
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { StopCircleIcon } from "@phosphor-icons/react/StopCircle";
import { TrayIcon } from "@phosphor-icons/react/Tray";
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";

/**
 * The keys are the variants, as TranscriptVariant is derived from them. A new one, say "paused",
 * also needs the texts pausedTitle and pausedDescription under subagent.emptyState.
 */
const ICONS = {
  loading: Spinner,
  queued: ClockIcon,
  failed: WarningCircleIcon,
  interrupted: StopCircleIcon,
  empty: TrayIcon,
  loadError: WarningCircleIcon,
};

export type TranscriptVariant = keyof typeof ICONS;

/** Stands in for a child session that has nothing to show. */
export function SubAgentTranscriptState({ variant, onReload }: { variant: TranscriptVariant; onReload(): void }) {
  const { t } = useTranslation("chat");
  const Icon = ICONS[variant];
  // Both failures are announced as alerts and offer a reload. An interrupted session is a mere
  // status without a button.
  const isError = variant === "failed" || variant === "loadError";
  return (
    <StatusPanel
      role={isError ? "alert" : "status"}
      className="h-full"
      icon={<Icon size={28} className={isError ? "text-destructive" : undefined} />}
      title={t(`subagent.emptyState.${variant}Title`)}
      description={variant !== "empty" && t(`subagent.emptyState.${variant}Description`)}
    >
      {isError && (
        <Button variant="outline" size="sm" onClick={() => onReload()}>
          {t("subagent.emptyState.reload")}
        </Button>
      )}
    </StatusPanel>
  );
}
