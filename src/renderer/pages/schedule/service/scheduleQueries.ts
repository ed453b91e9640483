/*
 * Reads tasks, runs, templates and prompts through the deferred service and keeps them in the
 * query cache. The task list is polled, and each answer is compared with the cached list, so that
 * the runs and details of changed tasks are fetched again. Pending switches and deletions from the
 * mutations are laid over the list as it is handed out. Everything about past runs sits under the
 * calendar key or the task's own runs key, which is how `refetchRunsOf` finds it.
 */
import { type QueryKey, queryOptions, useInfiniteQuery, useMutationState, useQuery } from "@tanstack/react-query";
import { countBy, isEqual } from "es-toolkit";
import { useEffect, useMemo } from "react";
import { logAgentFailure } from "../../../chat/runtime/transport/logAgentFailure.ts";
import { buildObservabilityMeta, queryClient } from "../../../shell/operations/queryClient.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import type { ScheduledTaskItem } from "./ScheduledTask.ts";
import { deferredService, refetchRunsOf, scheduleKeys } from "./scheduleCache.ts";
import { RUN_PAGE_SIZE, type TimeSpan } from "./scheduleService.ts";

/**
 * The poll goes by this interval whatever the stale time says; that one decides about refetching
 * on mount, focus and reconnect. It pauses while the window is in the background.
 */
const LIST_POLL_MS = 6_000;
const TASKS_FRESH_MS = 30_000;
const RUNS_FRESH_MS = 10_000;
const TEMPLATES_FRESH_MS = 5 * 60_000;
const PROMPTS_FRESH_MS = 10 * 60_000;

const queryMeta = (operation: keyof typeof deferredService) => buildObservabilityMeta("schedule", operation, "query");

/** Every task, as it will be once what the user has just asked for is done. */
export function useScheduledTasks() {
  // Until both are ready nothing is fetched, and without cached data `tasks` stays undefined,
  // which is not the same as an empty list.
  const isReady = useAppState(({ agentReady, contextReady }) => agentReady && contextReady);
  const query = useQuery({
    queryKey: scheduleKeys.tasks,
    queryFn: fetchTasks,
    staleTime: TASKS_FRESH_MS,
    enabled: isReady,
    refetchInterval: LIST_POLL_MS,
    refetchIntervalInBackground: false,
    meta: queryMeta("listTasks"),
  });
  const { status, error } = query;
  useEffect(() => {
    console.debug("[schedule:taskList] ready:", isReady, "status:", status, "error:", error);
  }, [isReady, status, error]);
  // Laid over the list instead of written into it, where a fetch that is still under way would undo them.
  const switches = usePending<{ id: string; enabled: boolean }>(scheduleKeys.switching);
  const deletions = usePending<string>(scheduleKeys.deleting);
  const tasks = useMemo(
    () =>
      query.data
        ?.filter(({ id }) => !deletions.includes(id))
        .map((task): ScheduledTaskItem => {
          // The latest wish wins: with a pause and then a resume of the same task both pending,
          // the row shows "enabled".
          const wanted = switches.findLast(({ id }) => id === task.id);
          return wanted ? { ...task, status: wanted.enabled ? "enabled" : "disabled" } : task;
        }),
    [query.data, switches, deletions],
  );
  // `data` is still the list without the pending changes; `tasks` is the one to show.
  return { ...query, tasks };
}

export function useTaskDetail(id: string) {
  return useQuery({
    queryKey: scheduleKeys.task(id),
    queryFn: () => deferredService.getTask(id),
    staleTime: TASKS_FRESH_MS,
    // The chat may have changed it a moment ago.
    refetchOnMount: "always",
    meta: queryMeta("getTask"),
  });
}

/** A task's runs, newest first, a page at a time. */
export function useTaskRuns(taskId: string) {
  return useInfiniteQuery({
    queryKey: scheduleKeys.runsOfTask(taskId),
    queryFn: ({ pageParam }) => deferredService.listExecutions(taskId, pageParam),
    initialPageParam: 1,
    // With 120 runs and pages of 50, page 2 reaches 100 and asks for page 3; page 3 reaches 150,
    // so undefined ends the paging.
    getNextPageParam: ({ page, total }) => (page * RUN_PAGE_SIZE < total ? page + 1 : undefined),
    staleTime: RUNS_FRESH_MS,
    refetchOnWindowFocus: false,
    meta: queryMeta("listExecutions"),
  });
}

/**
 * The key must end in the end of the span, as `refetchRunsOf` compares its last part with the
 * present time. Both are ISO strings in UTC, which sort in the order of time.
 */
export const runsInSpanQuery = ({ from, to }: TimeSpan) =>
  queryOptions({
    queryKey: [...scheduleKeys.calendar, from.toISOString(), to.toISOString()],
    queryFn: () => deferredService.listExecutionsInRange({ from, to }),
    staleTime: TASKS_FRESH_MS,
    refetchOnWindowFocus: false,
    meta: queryMeta("listExecutionsInRange"),
  });

/**
 * Only the end of the day is in the key, so a given `to` must come with the same `from` each time,
 * or two spans would share one entry.
 */
export function useFirstRunsOfDay({ from, to }: TimeSpan, enabled: boolean) {
  return useQuery({
    queryKey: [...scheduleKeys.calendar, "day", to.toISOString()],
    queryFn: () => deferredService.listFirstExecutionsOfDay({ from, to }),
    staleTime: TASKS_FRESH_MS,
    refetchOnWindowFocus: false,
    enabled,
    meta: queryMeta("listFirstExecutionsOfDay"),
  });
}

export function useFirstMonth(since: Date) {
  return useQuery({
    queryKey: [...scheduleKeys.calendar, "first", since.toISOString()],
    queryFn: () => deferredService.findFirstMonth(since),
    staleTime: TASKS_FRESH_MS,
    refetchOnWindowFocus: false,
    meta: queryMeta("findFirstMonth"),
  });
}

export function useTaskTemplates() {
  return useQuery({
    queryKey: ["schedule", "templates"],
    queryFn: () => deferredService.listTemplates(),
    staleTime: TEMPLATES_FRESH_MS,
    meta: queryMeta("listTemplates"),
  });
}

export function useTaskGuidePrompts() {
  return useQuery({
    queryKey: ["schedule", "task-guide-prompts"],
    queryFn: () => deferredService.listTaskGuidePrompts(),
    staleTime: PROMPTS_FRESH_MS,
    meta: queryMeta("listTaskGuidePrompts"),
  });
}

async function fetchTasks(): Promise<ScheduledTaskItem[]> {
  console.debug("[schedule:listTasks] fetching...");
  try {
    const tasks = await deferredService.listTasks();
    console.debug("[schedule:listTasks] ok, count:", tasks.length);
    // `countBy` has no entry for a status that no task has, hence the zeros.
    const { enabled = 0, disabled = 0 } = countBy(tasks, ({ status }) => status);
    const counts = { task_enabled_count: enabled, task_disabled_count: disabled };
    trackTelemetryEvent("scheduled_task_inventory_snapshot", { task_total: tasks.length, ...counts });
    // Has to run before the return: the cache still holds the former list here, and the new one
    // goes in only afterwards.
    refetchWhatRan(queryClient.getQueryData(scheduleKeys.tasks), tasks);
    return tasks;
  } catch (error) {
    logAgentFailure("[schedule:listTasks] ERROR:", error);
    // Thrown again so that the query counts as failed and doesn't take undefined for its data.
    throw error;
  }
}

/** A task that runs by itself, or that the chat changes, shows that in the open panel and on the calendar too. */
function refetchWhatRan(before: ScheduledTaskItem[] = [], now: ScheduledTaskItem[]): void {
  const known = new Map(before.map((task) => [task.id, task]));
  // New tasks are passed over, so the first fetch, with nothing before it, refetches nothing. Of
  // tasks a and b, where only b has a new `updatedAt`, just b is refetched.
  const changed = now.filter((task) => known.has(task.id) && !isEqual(task, known.get(task.id)));
  if (changed.length > 0) refetchRunsOf(changed.map(({ id }) => id));
}

function usePending<Variables>(mutationKey: QueryKey): Variables[] {
  return useMutationState({
    filters: { mutationKey, status: "pending" },
    // The cast is unchecked: the caller's type has to match what the mutation with this key takes,
    // which is an object for switching and a bare id for deleting.
    select: ({ state }) => state.variables as Variables,
  });
}
