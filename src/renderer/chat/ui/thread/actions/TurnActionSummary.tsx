/*
 * Turns the outcome counts of a turn into an icon, a headline and a line of counts. The headline
 * comes from verdictOf alone, while the counts are filtered from COUNT_TEXTS, so a new kind of
 * outcome may need a change in both.
 */
import type { ActionOutcomeSummary } from "@korvane/protocol";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { Spinner } from "../../../../ui-kit/brand/Spinner.tsx";
import { StatusIcon } from "../../../../ui-kit/feedback/StatusIcon.tsx";

/**
 * The order here is the order on screen. Each text key gets its count as a parameter.
 */
const COUNT_TEXTS = [
  ["fullySucceededCount", "actions.succeededCount"],
  ["partiallySucceededCount", "actions.partialCount"],
  ["fullyFailedCount", "actions.failedCount"],
  ["processingCount", "actions.processingCount"],
  ["notExecutedCount", "actions.notExecutedCount"],
  ["stoppedCount", "actions.stoppedCount"],
  ["unknownCount", "actions.unknownCount"],
] as const;

/** How a turn's operations went: a headline, and the count of each outcome below it. */
export function TurnActionSummary({ summary }: { summary: ActionOutcomeSummary }) {
  const { t } = useTranslation("chat");
  const [status, headline] = verdictOf(summary);
  // Counts of zero are left out; if none remains, the joined string is empty and the fallback text
  // is shown.
  const counts = COUNT_TEXTS.filter(([field]) => summary[field] > 0).map(([field, key]) =>
    t(key, { count: summary[field] }),
  );
  return (
    <div className="flex min-w-0 flex-1 gap-2">
      {status === "info" ? (
        <Spinner size={16} className="mt-0.5 shrink-0 text-info" />
      ) : (
        <StatusIcon status={status} size={16} className="mt-0.5" />
      )}
      <div className="min-w-0">
        <p className="font-medium text-sm">{t(headline)}</p>
        <p className="text-muted-foreground text-xs">{counts.join(" · ") || t("actions.empty")}</p>
      </div>
    </div>
  );
}

/**
 * Running operations outrank every other outcome. Of 3 operations, 3 successes give "success",
 * while 2 successes and 1 failure give "warning" with the partial headline.
 */
function verdictOf(summary: ActionOutcomeSummary) {
  // Without count > 0, an empty summary would pass as 0 === 0 and be called a success.
  const areAll = (count: number) => count > 0 && count === summary.totalCount;
  if (summary.processingCount > 0) return ["info", "actions.processing"] as const;
  if (areAll(summary.fullySucceededCount)) return ["success", "actions.completed"] as const;
  if (areAll(summary.fullyFailedCount)) return ["error", "actions.failed"] as const;
  const hasAnySuccess = summary.partiallySucceededCount + summary.fullySucceededCount > 0;
  return ["warning", hasAnySuccess ? "actions.partial" : "actions.results"] as const;
}
