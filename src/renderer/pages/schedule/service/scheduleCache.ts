import type { CronTaskExecution } from "@korvane/protocol";
import type { InfiniteData, QueryKey } from "@tanstack/react-query";
import { isEqual } from "es-toolkit";
import { DEFERRED_OBSERVATION } from "../../../shell/operations/observeOperation.ts";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import type { ScheduledTaskItem } from "./ScheduledTask.ts";
import { scheduleService } from "./scheduleService.ts";

export const scheduleKeys = {
  tasks: ["schedule", "tasks"],
  task: (id: string) => ["schedule", "tasks", id],
  runsOfTask: (taskId: string) => ["schedule", "executions", taskId],
  /** Each ends in the end of its time span. */
  calendar: ["schedule", "calendar-executions"],
  /** Of the mutations that the list shows before they are done. */
  switching: ["schedule", "switch"],
  deleting: ["schedule", "delete"],
};

/** Leaves the report of a failure to the cache. */
export const deferredService = scheduleService.withObservation(DEFERRED_OBSERVATION);

/** Also drops the answer of a fetch that is under way. */
export function refetchTasks(): void {
  void queryClient.invalidateQueries({ queryKey: scheduleKeys.tasks, exact: true });
}

export function changeTasks(change: (tasks: ScheduledTaskItem[]) => ScheduledTaskItem[]): void {
  queryClient.setQueryData<ScheduledTaskItem[]>(scheduleKeys.tasks, (tasks) => tasks && change(tasks));
}

/** Asks how the run stands, and shows it in the history. */
export async function refreshRun({ taskId, executionId }: CronTaskExecution): Promise<CronTaskExecution> {
  const run = await deferredService.getExecution(executionId);
  queryClient.setQueryData<InfiniteData<{ items: CronTaskExecution[] }>>(scheduleKeys.runsOfTask(taskId), (history) => {
    const isOld = history?.pages.some(({ items }) =>
      items.some((it) => it.executionId === executionId && !isEqual(it, run)),
    );
    if (!history || !isOld) return history;
    const renew = (items: CronTaskExecution[]) => items.map((it) => (it.executionId === executionId ? run : it));
    return { ...history, pages: history.pages.map((page) => ({ ...page, items: renew(page.items) })) };
  });
  return run;
}

export function refetchRunsOf(taskIds: string[]): void {
  for (const id of taskIds) {
    void queryClient.invalidateQueries({ queryKey: scheduleKeys.task(id) });
    void queryClient.invalidateQueries({ queryKey: scheduleKeys.runsOfTask(id) });
  }
  // Weeks that are over don't change, but for a run that was still at work when they ended.
  const now = new Date().toISOString();
  void queryClient.invalidateQueries({
    queryKey: scheduleKeys.calendar,
    predicate: ({ queryKey, state }) => endOfSpan(queryKey) > now || holdsOpenRun(state.data),
  });
}

/** Of a span's runs; of one day, there are the first ones. */
function holdsOpenRun(data: unknown): boolean {
  const runs: unknown = Array.isArray(data) ? data : Object(data).runs;
  return Array.isArray(runs) && runs.some((run: Partial<CronTaskExecution>) => run.finishedAt === null);
}

const endOfSpan = (queryKey: QueryKey) => String(queryKey.at(-1));
