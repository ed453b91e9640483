import type { CronTaskExecution } from "@korvane/protocol";
import type { Translate } from "../../../i18n/i18n.ts";

const LABELS = {
  queued: "executionStatusQueued",
  pending: "executionStatusPending",
  running: "executionStatusRunning",
  success: "executionStatusSuccess",
  failed: "executionStatusFailed",
  startup_failed: "executionStatusStartupFailed",
  skipped: "executionStatusSkipped",
  cancelled: "executionStatusCancelled",
} as const;

/** A status from a later version stands for itself. */
export function runStatusTexts({ status, error }: CronTaskExecution, t: Translate<"schedule">) {
  const key = Object.hasOwn(LABELS, status) ? LABELS[status as keyof typeof LABELS] : undefined;
  if (!key) return { label: status };
  const label = t(key);
  if (status === "pending") return { label };
  if (status === "queued") return { label, hint: t("executionTooltipQueued") };
  return { label, hint: (status === "startup_failed" && error) || label };
}
