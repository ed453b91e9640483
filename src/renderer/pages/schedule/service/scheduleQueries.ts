import type { CronTaskExecution } from "@korvane/protocol";
import {
  type InfiniteData,
  type QueryKey,
  queryOptions,
  useInfiniteQuery,
  useMutation,
  useMutationState,
  useQuery,
} from "@tanstack/react-query";
import { countBy, isEqual } from "es-toolkit";
import { useMemo } from "react";
import type { PrefixedKey } from "#shared/i18n/translationResources.ts";
import { translate } from "../../../i18n/i18n.ts";
import { DEFERRED_OBSERVATION } from "../../../shell/operations/observeOperation.ts";
import { buildObservabilityMeta, queryClient } from "../../../shell/operations/queryClient.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { cronToSchedule } from "../model/TaskSchedule.ts";
import type { ScheduledTaskForm, ScheduledTaskItem } from "./ScheduledTask.ts";
import { RUN_PAGE_SIZE, scheduleService, type TimeSpan } from "./scheduleService.ts";

const LIST_POLL_MS = 6_000;
const TASKS_FRESH_MS = 30_000;
const RUNS_FRESH_MS = 10_000;
const TEMPLATES_FRESH_MS = 5 * 60_000;
const PROMPTS_FRESH_MS = 10 * 60_000;

const keys = {
  tasks: ["schedule", "tasks"],
  task: (id: string) => ["schedule", "tasks", id],
  runsOfTask: (taskId: string) => ["schedule", "executions", taskId],
  calendar: ["schedule", "calendar-executions"],
};
const SWITCHING = ["schedule", "switch"];
const DELETING = ["schedule", "delete"];

const service = scheduleService.withObservation(DEFERRED_OBSERVATION);
const queryMeta = (operation: keyof typeof service) => buildObservabilityMeta("schedule", operation, "query");
const mutationMeta = (operation: keyof typeof service) => buildObservabilityMeta("schedule", operation, "mutation");

/** Every task, as it will be once what the user has just asked for is done. */
export function useScheduledTasks() {
  const isReady = useAppState(({ agentReady, contextReady }) => agentReady && contextReady);
  const query = useQuery({
    queryKey: keys.tasks,
    queryFn: fetchTasks,
    staleTime: TASKS_FRESH_MS,
    enabled: isReady,
    refetchInterval: LIST_POLL_MS,
    refetchIntervalInBackground: false,
    meta: queryMeta("listTasks"),
  });
  // Laid over the list instead of written into it, where a fetch that is still under way would undo them.
  const switches = usePending<{ id: string; enabled: boolean }>(SWITCHING);
  const deletions = usePending<string>(DELETING);
  const tasks = useMemo(
    () =>
      query.data
        ?.filter(({ id }) => !deletions.includes(id))
        .map((task): ScheduledTaskItem => {
          const wanted = switches.findLast(({ id }) => id === task.id);
          return wanted ? { ...task, status: wanted.enabled ? "enabled" : "disabled" } : task;
        }),
    [query.data, switches, deletions],
  );
  return { ...query, tasks, isReady };
}

export function useTaskDetail(id: string) {
  return useQuery({
    queryKey: keys.task(id),
    queryFn: () => service.getTask(id),
    staleTime: TASKS_FRESH_MS,
    meta: queryMeta("getTask"),
  });
}

/** A task's runs, newest first, a page at a time. */
export function useTaskRuns(taskId: string) {
  return useInfiniteQuery({
    queryKey: keys.runsOfTask(taskId),
    queryFn: ({ pageParam }) => service.listExecutions(taskId, pageParam),
    initialPageParam: 1,
    getNextPageParam: ({ page, total }) => (page * RUN_PAGE_SIZE < total ? page + 1 : undefined),
    staleTime: RUNS_FRESH_MS,
    refetchOnWindowFocus: false,
    meta: queryMeta("listExecutions"),
  });
}

export const runsInSpanQuery = ({ from, to }: TimeSpan) =>
  queryOptions({
    queryKey: [...keys.calendar, from.toISOString(), to.toISOString()],
    queryFn: () => service.listExecutionsInRange({ from, to }),
    staleTime: TASKS_FRESH_MS,
    refetchOnWindowFocus: false,
    meta: queryMeta("listExecutionsInRange"),
  });

export function useFirstMonth(since: Date) {
  return useQuery({
    queryKey: [...keys.calendar, "first", since.toISOString()],
    queryFn: () => service.findFirstMonth(since),
    staleTime: TASKS_FRESH_MS,
    refetchOnWindowFocus: false,
    meta: queryMeta("findFirstMonth"),
  });
}

export function useTaskTemplates() {
  return useQuery({
    queryKey: ["schedule", "templates"],
    queryFn: () => service.listTemplates(),
    staleTime: TEMPLATES_FRESH_MS,
    meta: queryMeta("listTemplates"),
  });
}

export function useTaskGuidePrompts() {
  return useQuery({
    queryKey: ["schedule", "task-guide-prompts"],
    queryFn: () => service.listTaskGuidePrompts(),
    staleTime: PROMPTS_FRESH_MS,
    meta: queryMeta("listTaskGuidePrompts"),
  });
}

export function useCreateTask() {
  return useMutation({
    mutationFn: (form: ScheduledTaskForm) => service.createTask(form),
    onError: telling("schedule:createScheduledTaskFailedRetry"),
    onSuccess({ id }, { cron }) {
      const schedule = cronToSchedule(cron);
      if (schedule)
        trackTelemetryEvent("scheduled_task_created_manually", { task_id: id, schedule_type: schedule.type });
      refetch(keys.tasks);
    },
    meta: mutationMeta("createTask"),
  });
}

export function useUpdateTask() {
  return useMutation({
    mutationFn: ({ id, form }: { id: string; form: ScheduledTaskForm }) => service.updateTask(id, form),
    onError: telling("schedule:saveScheduledTaskFailedRetry"),
    onSuccess(task, { id, form }) {
      const schedule = cronToSchedule(form.cron);
      if (schedule) trackTelemetryEvent("scheduled_task_edited", { task_id: id, schedule_type_after: schedule.type });
      queryClient.setQueryData(keys.task(id), task);
      refetch(keys.tasks);
    },
    meta: mutationMeta("updateTask"),
  });
}

export function useSwitchTask() {
  return useMutation({
    mutationKey: SWITCHING,
    mutationFn: ({ id, enabled }: { id: string; enabled: boolean }) => service.switchTask(id, enabled),
    onError: (_error, { enabled }) =>
      telling(enabled ? "schedule:resumeScheduledTaskFailedRetry" : "schedule:pauseScheduledTaskFailedRetry")(),
    onSuccess(task, { id, enabled }) {
      const operation_type = enabled ? "enable" : "disable";
      trackTelemetryEvent("scheduled_task_status_changed", { task_id: id, operation_type, status_after: task.status });
      queryClient.setQueryData(keys.task(id), task);
      changeList((tasks) => tasks.map((it) => (it.id === id ? { ...it, status: task.status } : it)));
      refetch(keys.tasks);
    },
    meta: mutationMeta("switchTask"),
  });
}

export function useRunTaskNow() {
  return useMutation({
    mutationFn: (id: string) => service.runNow(id),
    onError: telling("schedule:runScheduledTaskNowFailedRetry"),
    onSuccess({ executionId }, id) {
      trackTelemetryEvent("scheduled_task_run_now", { task_id: id, execution_id: executionId });
      refetch(keys.tasks);
      refetchRunsOf([id]);
    },
    meta: mutationMeta("runNow"),
  });
}

export function useDeleteTask() {
  return useMutation({
    mutationKey: DELETING,
    mutationFn: (id: string) => service.deleteTask(id),
    onError: telling("schedule:deleteScheduledTaskFailedRetry"),
    onSuccess(_answer, id) {
      trackTelemetryEvent("scheduled_task_deleted", { task_id: id });
      changeList((tasks) => tasks.filter((task) => task.id !== id));
      refetch(keys.tasks);
    },
    meta: mutationMeta("deleteTask"),
  });
}

/** Asks how the run stands, and shows it in the history. */
export async function refreshRun({ taskId, executionId }: CronTaskExecution): Promise<CronTaskExecution> {
  const run = await service.getExecution(executionId);
  queryClient.setQueryData<InfiniteData<{ items: CronTaskExecution[] }>>(keys.runsOfTask(taskId), (history) => {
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
  for (const id of taskIds) refetch(keys.task(id), keys.runsOfTask(id));
  // Weeks that are over don't change.
  const now = new Date().toISOString();
  void queryClient.invalidateQueries({
    queryKey: keys.calendar,
    predicate: ({ queryKey }) => endOfSpan(queryKey) > now,
  });
}

const endOfSpan = (queryKey: QueryKey) => String(queryKey.at(-1));

async function fetchTasks(): Promise<ScheduledTaskItem[]> {
  console.debug("[schedule:listTasks] fetching...");
  try {
    const tasks = await service.listTasks();
    console.debug("[schedule:listTasks] ok, count:", tasks.length);
    const { enabled = 0, disabled = 0 } = countBy(tasks, ({ status }) => status);
    const counts = { task_enabled_count: enabled, task_disabled_count: disabled };
    trackTelemetryEvent("scheduled_task_inventory_snapshot", { task_total: tasks.length, ...counts });
    refetchWhatRan(queryClient.getQueryData(keys.tasks), tasks);
    return tasks;
  } catch (error) {
    console.error("[schedule:listTasks] ERROR:", error);
    throw error;
  }
}

/** A task that runs by itself, or that the chat changes, shows that in the open panel and on the calendar too. */
function refetchWhatRan(before: ScheduledTaskItem[] = [], now: ScheduledTaskItem[]): void {
  const known = new Map(before.map((task) => [task.id, task]));
  const changed = now.filter((task) => known.has(task.id) && !isEqual(task, known.get(task.id)));
  if (changed.length > 0) refetchRunsOf(changed.map(({ id }) => id));
}

function usePending<Variables>(mutationKey: QueryKey): Variables[] {
  return useMutationState({
    filters: { mutationKey, status: "pending" },
    select: ({ state }) => state.variables as Variables,
  });
}

const changeList = (change: (tasks: ScheduledTaskItem[]) => ScheduledTaskItem[]) =>
  queryClient.setQueryData<ScheduledTaskItem[]>(keys.tasks, (tasks) => tasks && change(tasks));

/** Also drops the answers of fetches that are under way. */
function refetch(...queryKeys: QueryKey[]): void {
  for (const queryKey of queryKeys) {
    void queryClient.invalidateQueries({ queryKey, exact: queryKey === keys.tasks });
  }
}

const telling = (key: PrefixedKey) => () => void toast.error(translate(key));
