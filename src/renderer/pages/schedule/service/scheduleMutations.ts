/*
 * Lets components create, edit, switch, run and delete tasks through the deferred service, each as
 * a mutation. On success a hook sends telemetry and then brings the query cache in line, by
 * writing to it directly, by marking entries stale, or both. On failure it shows a toast and
 * leaves the cache as it was. Switching and deleting carry a mutation key, by which
 * `useScheduledTasks` finds the pending ones and shows their outcome early.
 */
import { cronToSchedule } from "@korvane/protocol";
import { useMutation } from "@tanstack/react-query";
import type { PrefixedKey } from "#shared/i18n/translationResources.ts";
import { translate } from "../../../i18n/i18n.ts";
import { useTexts } from "../../../i18n/useTranslation.ts";
import { buildObservabilityMeta, queryClient } from "../../../shell/operations/queryClient.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { scheduleTexts } from "../scheduleTexts.ts";
import type { ScheduledTaskForm } from "./ScheduledTask.ts";
import { changeTasks, deferredService, refetchRunsOf, refetchTasks, scheduleKeys } from "./scheduleCache.ts";

// Each tells the user of its failure.

const mutationMeta = (operation: keyof typeof deferredService) =>
  buildObservabilityMeta("schedule", operation, "mutation");
/**
 * Returns a handler rather than showing the toast, so the text is looked up only when the failure
 * happens.
 */
const telling = (key: PrefixedKey) => () => void toast.error(translate(key));

export function useCreateTask() {
  return useMutation({
    mutationFn: (form: ScheduledTaskForm) => deferredService.createTask(form),
    onError: telling("schedule:createScheduledTaskFailedRetry"),
    onSuccess({ id }, { cron }) {
      // A cron that yields no schedule goes uncounted, but the list is refetched all the same.
      const schedule = cronToSchedule(cron);
      if (schedule)
        trackTelemetryEvent("scheduled_task_created_manually", { task_id: id, schedule_type: schedule.type });
      refetchTasks();
    },
    meta: mutationMeta("createTask"),
  });
}

export function useUpdateTask() {
  return useMutation({
    mutationFn: ({ id, form }: { id: string; form: ScheduledTaskForm }) => deferredService.updateTask(id, form),
    onError: telling("schedule:saveScheduledTaskFailedRetry"),
    onSuccess(task, { id, form }) {
      const schedule = cronToSchedule(form.cron);
      if (schedule) trackTelemetryEvent("scheduled_task_edited", { task_id: id, schedule_type_after: schedule.type });
      // The answer is the full detail, so an open panel has the saved state at once.
      // `refetchTasks` matches its key exactly and doesn't reach this entry, although this key
      // begins with the list's.
      queryClient.setQueryData(scheduleKeys.task(id), task);
      refetchTasks();
    },
    meta: mutationMeta("updateTask"),
  });
}

export function useSwitchTask() {
  const texts = useTexts(scheduleTexts);
  return useMutation({
    mutationKey: scheduleKeys.switching,
    mutationFn: ({ id, enabled }: { id: string; enabled: boolean }) => deferredService.switchTask(id, enabled),
    onError: (_error, { enabled }) =>
      telling(enabled ? "schedule:resumeScheduledTaskFailedRetry" : "schedule:pauseScheduledTaskFailedRetry")(),
    onSuccess(task, { id, enabled }) {
      const operation_type = enabled ? "enable" : "disable";
      trackTelemetryEvent("scheduled_task_status_changed", { task_id: id, operation_type, status_after: task.status });
      // Pausing can come back with a run still at work, and the user is told that it goes on.
      if (!enabled && task.runtimeStatus === "running") toast.warning(texts("runGoesOn"));
      queryClient.setQueryData(scheduleKeys.task(id), task);
      // The mutation stays pending until this handler is through, and then its overlay on the list
      // goes. Without the new status in the cache by then, the row would jump back until the
      // refetch has answered.
      changeTasks((tasks) => tasks.map((it) => (it.id === id ? { ...it, status: task.status } : it)));
      refetchTasks();
    },
    meta: mutationMeta("switchTask"),
  });
}

export function useRunTaskNow() {
  return useMutation({
    mutationFn: (id: string) => deferredService.runNow(id),
    onError: telling("schedule:runScheduledTaskNowFailedRetry"),
    onSuccess({ executionId }, id) {
      trackTelemetryEvent("scheduled_task_run_now", { task_id: id, execution_id: executionId });
      refetchTasks();
      refetchRunsOf([id]);
    },
    meta: mutationMeta("runNow"),
  });
}

export function useDeleteTask() {
  return useMutation({
    mutationKey: scheduleKeys.deleting,
    mutationFn: (id: string) => deferredService.deleteTask(id),
    onError: telling("schedule:deleteScheduledTaskFailedRetry"),
    onSuccess(_answer, id) {
      trackTelemetryEvent("scheduled_task_deleted", { task_id: id });
      // Taken out here for the same reason as a switched status: the row would otherwise reappear
      // between the end of the mutation and the refetch.
      changeTasks((tasks) => tasks.filter((task) => task.id !== id));
      refetchTasks();
      // Busy days are counted by the agent, with the runs of this task.
      void queryClient.invalidateQueries({ queryKey: scheduleKeys.calendar });
    },
    meta: mutationMeta("deleteTask"),
  });
}
