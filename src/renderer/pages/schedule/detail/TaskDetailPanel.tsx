import { describeCron } from "@korvane/protocol";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { isFieldInUse } from "../../../ui-kit/fieldInUse.ts";
import { nextRunText } from "../model/scheduleDates.ts";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import { useTaskDetail } from "../service/scheduleQueries.ts";
import type { TaskActions } from "../TaskActions.ts";
import { TaskMenu } from "../TaskMenu.tsx";
import { TaskSwitch } from "../TaskSwitch.tsx";
import { RunHistoryList } from "./RunHistoryList.tsx";
import { stopWatching } from "./runWatch.ts";

interface TaskDetailPanelProps {
  /** Null closes the panel. */
  taskId: string | null;
  tasks: readonly ScheduledTaskItem[];
  actions: TaskActions;
}

/** Slides over the page's right edge. Its last task stays until it is out of sight. */
export function TaskDetailPanel({ taskId, tasks, actions }: TaskDetailPanelProps) {
  const panel = useRef<HTMLElement>(null);
  const [shownId, setShownId] = useState(taskId);
  if (taskId && taskId !== shownId) setShownId(taskId);

  useLayoutEffect(() => {
    if (!taskId) return;
    const before = document.activeElement;
    // A menu hands the focus back by itself.
    if (!isFieldInUse() && !before?.closest("[role=menu]")) panel.current?.focus({ preventScroll: true });
    return () => {
      stopWatching(taskId);
      if (panel.current?.contains(document.activeElement) && before instanceof HTMLElement) before.focus();
    };
  }, [taskId]);

  return (
    <aside
      ref={panel}
      tabIndex={-1}
      aria-label={tasks.find(({ id }) => id === shownId)?.name}
      data-slot="task-panel"
      inert={!taskId}
      onTransitionEnd={({ target, currentTarget }) => target === currentTarget && !taskId && setShownId(null)}
      className={cn(
        "surface-sheet absolute inset-y-0 right-0 z-1 w-85 overflow-y-auto border-border border-l text-sm shadow-xl outline-none transition-transform duration-250 ease-out motion-reduce:duration-1",
        !taskId && "translate-x-full shadow-none",
      )}
    >
      {shownId && (
        <TaskDetail key={shownId} id={shownId} item={tasks.find(({ id }) => id === shownId)} actions={actions} />
      )}
    </aside>
  );
}

interface TaskDetailProps {
  id: string;
  item: ScheduledTaskItem | undefined;
  actions: TaskActions;
}

function TaskDetail({ id, item, actions }: TaskDetailProps) {
  const { t } = useTranslation("schedule");
  const detail = useTaskDetail(id).data;
  // The list is asked more often, and knows of a switch that has just been turned.
  const task = item ?? detail;
  if (!task) return null;
  const isEnabled = task.status === "enabled";
  return (
    <>
      <header className="page-x flex items-center gap-2 py-4">
        <h2 className="wrap-anywhere min-w-0 flex-1 font-semibold text-base">{task.name}</h2>
        <TaskSwitch task={task} actions={actions} />
        <TaskMenu task={task} actions={actions} />
      </header>
      <div className="flex flex-col gap-5 px-6 pb-6">
        {detail?.request.input && (
          <p className="wrap-anywhere whitespace-pre-wrap text-muted-foreground">{detail.request.input}</p>
        )}
        <dl className="flex flex-col gap-2">
          <Fact name={t("plan")}>{describeCron(task.cron, t)}</Fact>
          {task.nextExecutionTime && <Fact name={t("nextRun")}>{nextRunText(task.nextExecutionTime)}</Fact>}
          {detail && (
            <Fact name={t("sessionMode")}>
              {t(detail.sessionPolicy === "reuse_bound_session" ? "sessionModeReuse" : "sessionModeNew")}
            </Fact>
          )}
          <Fact name={t("status")}>
            <span className={isEnabled ? "text-success" : "text-muted-foreground"}>
              {t(isEnabled ? "enabled" : "disabled")}
            </span>
          </Fact>
        </dl>
        <section>
          <h3 className="mb-1 font-semibold">{t("executionHistory")}</h3>
          <RunHistoryList taskId={id} />
        </section>
      </div>
    </>
  );
}

function Fact({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div className="flex gap-4">
      <dt className="w-24 shrink-0 text-muted-foreground">{name}</dt>
      <dd className="wrap-anywhere min-w-0 flex-1">{children}</dd>
    </div>
  );
}
