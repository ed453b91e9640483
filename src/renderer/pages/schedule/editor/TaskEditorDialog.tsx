import { useRef, useState } from "react";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { scheduleTexts } from "../scheduleTexts.ts";
import type { ScheduledTaskDetail, ScheduledTaskForm } from "../service/ScheduledTask.ts";
import { useTaskDetail } from "../service/scheduleQueries.ts";
import { TaskForm, type TaskFormProps } from "./TaskForm.tsx";

interface TaskEditorDialogProps {
  /** Absent for a new task. */
  taskId: string | undefined;
  isSubmitting: boolean;
  onClose(): void;
  onSave(form: ScheduledTaskForm): void;
}

/** A stray click outside loses nothing. */
export function TaskEditorDialog({ taskId, ...props }: TaskEditorDialogProps) {
  const { t } = useTranslation("schedule");
  const [view, setView] = useState<TaskFormProps["view"]>("form");
  const popup = useRef<HTMLDivElement>(null);
  const form = { ...props, view, onViewChange: setView };
  return (
    <Dialog.Root
      open
      disablePointerDismissal
      onOpenChange={() => (view === "templates" ? setView("form") : props.onClose())}
    >
      <Dialog.Backdrop />
      <Dialog.Popup
        ref={popup}
        initialFocus={popup}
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
  const [begun, setBegun] = useState<ScheduledTaskDetail>();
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
