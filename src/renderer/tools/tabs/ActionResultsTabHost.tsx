/*
 * Fetches the executions of one turn, turns the answer into records and lists them as folding
 * sections. The query runs by itself only while the tab is active and the query's own options
 * allow it. Its state then decides which single body is drawn: unavailable, failed, loading, empty
 * or the list. The header stays in place through all of them, so a refresh can be started from any
 * body but the unavailable one.
 */
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { useQuery } from "@tanstack/react-query";
import { useMemo } from "react";
import { useChatTransport } from "../../chat/runtime/ChatProvider.tsx";
import { TurnActionSummary } from "../../chat/ui/thread/actions/TurnActionSummary.tsx";
import { turnActionExecutionsQuery } from "../../chat/ui/thread/actions/turnActionExecutionsQuery.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { FailedState } from "../../shell/states/FailedState.tsx";
import { LoadingState } from "../../shell/states/LoadingState.tsx";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";
import type { WorkspacePageProps } from "../../workbench/registry/workspacePageProps.ts";
import { ActionRecordSection } from "./ActionRecordSection.tsx";
import { readActionRecords } from "./readActionRecords.ts";

/** What became of each object that a turn's operations, or one of them, were to change. */
export function ActionResultsTabHost({
  sessionId,
  turnId,
  executionId,
  isActive,
}: WorkspacePageProps<"action-results">) {
  const { t } = useTranslation("chat");
  const options = turnActionExecutionsQuery(useChatTransport(), sessionId, turnId);
  // Kept apart from `isActive`: a tab in the background isn't fetched for, but that doesn't make
  // its results unavailable.
  const isOffered = options.enabled === true;
  const { data, isError, errorUpdateCount, isFetching, refetch } = useQuery({
    ...options,
    enabled: isActive && isOffered,
  });
  // Undefined until the first answer arrives, which the body takes for loading. An empty array
  // means that an answer came and held nothing for this tab.
  const records = useMemo(() => data && readActionRecords(data.data, executionId), [data, executionId]);

  // The order of the tests matters. A query that isn't offered never gets data by itself, so it
  // would seem to load forever if it weren't caught first. An error comes before the records
  // because the query keeps its old data after a failed refresh, and the old list would hide the
  // failure.
  function body() {
    if (!isOffered) return <StatusPanel role="status" description={t("actions.unavailable")} />;
    // A query without data forgets its error while it tries again.
    if (isError || (!data && errorUpdateCount > 0))
      return <FailedState title={t("actions.loadFailed")} isRetrying={isFetching} onRetry={refetch} />;
    if (!records) return <LoadingState text={t("actions.loading")} />;
    if (records.length === 0)
      return <StatusPanel description={t(executionId ? "actions.executionEmpty" : "actions.empty")} />;
    return (
      <div className="divide-y divide-border overflow-clip rounded-lg border border-border">
        {records.map((record, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a record may have no id, or share it
          <ActionRecordSection key={`${record.executionId}:${index}`} record={record} />
        ))}
      </div>
    );
  }

  // The summary covers the whole turn, so it is left out when the tab shows one execution. The
  // button is disabled when nothing is offered because `refetch` runs even for a query that isn't
  // enabled.
  return (
    <div className="flex h-full flex-col">
      <header className="page-x flex shrink-0 items-center justify-end gap-3 pt-5 pb-4">
        {data && !executionId && data.summary.totalCount > 0 && <TurnActionSummary summary={data.summary} />}
        <Button size="sm" variant="outline" disabled={!isOffered} loading={isFetching} onClick={() => refetch()}>
          {!isFetching && <ArrowClockwiseIcon aria-hidden size={14} />}
          {t("actions.refresh")}
        </Button>
      </header>
      <div className="page-x min-h-0 flex-1 select-text overflow-y-auto pb-6">{body()}</div>
    </div>
  );
}
