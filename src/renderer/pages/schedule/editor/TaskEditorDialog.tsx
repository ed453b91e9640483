import { useState } from "react";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { useLastingState } from "../../../shell/state/lastingState.tsx";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { formatFirstRunTime } from "../model/scheduleDates.ts";
import { scheduleTexts } from "../scheduleTexts.ts";
import type { ScheduledTaskDetail, ScheduledTaskForm } from "../service/ScheduledTask.ts";
import { useCreateTask, useUpdateTask } from "../service/scheduleMutations.ts";
import { useTaskDetail } from "../service/scheduleQueries.ts";
import { TaskForm, type TaskFormProps } from "./TaskForm.tsx";

interface TaskEditorDialogProps {
  /** Absent for a new task. */
  taskId: string | undefined;
  onClose(): void;
  onCreated(): void;
}

/** A stray click outside loses nothing, and neither does a save that fails. */
export function TaskEditorDialog({ taskId, onClose, onCreated }: TaskEditorDialogProps) {
  const { t, language } = useTranslation("schedule");
  const creation = useCreateTask();
  const update = useUpdateTask();
  const [view, setView] = useState<TaskFormProps["view"]>("form");

  function save(form: ScheduledTaskForm): void {
    if (taskId) return void update.mutate({ id: taskId, form }, { onSuccess: onClose });
    creation.mutate(form, {
      onSuccess(task) {
        onClose();
        onCreated();
        toast.success(textOfNew(task));
      },
    });
  }

  function textOfNew({ name, cron, nextExecutionTime }: ScheduledTaskDetail): string {
    if (!cron) return t("scheduledTaskCreated", { name });
    const time = formatFirstRunTime(nextExecutionTime, t, language);
    return time ? t("scheduledTaskCreatedEnabledFirstRun", { name, time }) : t("scheduledTaskCreatedEnabled", { name });
  }

  const isSubmitting = creation.isPending || update.isPending;
  const form = { view, isSubmitting, onViewChange: setView, onClose, onSave: save };
  return (
    <Dialog.Root open disablePointerDismissal onOpenChange={() => (view === "templates" ? setView("form") : onClose())}>
      <Dialog.Backdrop />
      <Dialog.Popup
        aria-label={t(taskId ? "editScheduledTask" : "createManually")}
        // The composer's lists open beyond its edges.
        className="max-w-150 overflow-visible p-0"
      >
        {taskId ? <ExistingTask key={taskId} id={taskId} {...form} /> : <TaskForm task={null} {...form} />}
      </Dialog.Popup>
    </Dialog.Root>
  );
}

/** Nothing can be edited before the task is there: what is saved replaces all of it. */
function ExistingTask({ id, ...form }: { id: string } & Omit<TaskFormProps, "task">) {
  const texts = useTexts(scheduleTexts);
  const { data, isFetching, isError, refetch } = useTaskDetail(id);
  /** The version that the user has begun to change. Later ones no longer replace it. */
  const [begun, setBegun] = useLastingState<ScheduledTaskDetail | undefined>(`begun-task:${id}`, undefined);
  const task = begun ?? data;
  if (task) return <TaskForm key={task.updatedAt} task={task} onFirstEdit={() => setBegun(task)} {...form} />;
  return (
    <div className="relative flex h-75 flex-col justify-center">
      <Dialog.Close />
      {isError ? (
        <FailedState title={texts("taskLoadFailed")} isRetrying={isFetching} onRetry={refetch} />
      ) : (
        <LoadingState />
      )}
    </div>
  );
}
