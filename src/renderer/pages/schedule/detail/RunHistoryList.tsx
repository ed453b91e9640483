import type { CronTaskExecution } from "@korvane/protocol";
import { memo } from "react";
import { openChat } from "../../../chat/openers/openChat.ts";
import { translate } from "../../../i18n/i18n.ts";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { sessionExists } from "../../../shell/operations/sessionExists.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { LoadMoreMarker } from "../../../ui-kit/navigation/LoadMoreMarker.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import { historyTime } from "../model/scheduleDates.ts";
import { scheduleTexts } from "../scheduleTexts.ts";
import { useTaskRuns } from "../service/scheduleQueries.ts";
import { RunStatusIcon } from "./RunStatusIcon.tsx";
import { runStatusTexts } from "./runStatusTexts.ts";

const WITH_SESSION = ["success", "failed", "startup_failed", "running", "cancelled"];

/** The newest runs first; older ones as the reader scrolls towards them. */
export function RunHistoryList({ taskId }: { taskId: string }) {
  const { t } = useTranslation("schedule");
  const texts = useTexts(scheduleTexts);
  const runs = useTaskRuns(taskId);
  if (runs.isPending) return <LoadingState text={t("loadingHistory")} />;
  if (!runs.data) {
    return <FailedState title={texts("runsLoadFailed")} isRetrying={runs.isFetching} onRetry={runs.refetch} />;
  }
  const { pages } = runs.data;
  if (pages[0]?.items.length === 0) return <p className="py-2 text-muted-foreground">{t("noExecutionHistory")}</p>;
  return (
    <>
      <ul className="divide-y divide-border">
        {pages.flatMap(({ items }) => items.map((run) => <RunRow key={run.executionId} run={run} />))}
      </ul>
      {runs.hasNextPage && <LoadMoreMarker key={pages.length} onReach={runs.fetchNextPage} />}
    </>
  );
}

const RunRow = memo(function RunRow({ run }: { run: CronTaskExecution }) {
  const { t } = useTranslation("schedule");
  const { status, triggeredAt, sessionId } = run;
  const { label, hint } = runStatusTexts(run, t);
  return (
    <li data-run={status} className="flex h-10 items-center gap-2">
      <Tooltip content={hint}>
        <span role="img" aria-label={label} className="flex shrink-0">
          <RunStatusIcon status={status} />
        </span>
      </Tooltip>
      <span className="min-w-0 flex-1 truncate">
        {historyTime(triggeredAt)}
        {status === "running" && ` (${label})`}
      </span>
      {sessionId && WITH_SESSION.includes(status) && (
        <button
          type="button"
          className="focus-ring rounded-sm font-medium text-primary hover:underline"
          onClick={() => viewSession(sessionId)}
        >
          {t("view")}
        </button>
      )}
    </li>
  );
});

async function viewSession(sessionId: string): Promise<void> {
  try {
    if (await sessionExists(sessionId)) openChat({ sessionId });
    else toast.error(translate("inbox:sessionDeleted"));
  } catch (error) {
    console.error("A run's session could not be opened", error);
    toast.error(translate("somethingWentWrong"));
  }
}
