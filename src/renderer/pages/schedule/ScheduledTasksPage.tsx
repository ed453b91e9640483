/*
 * Shows the scheduled tasks as a calendar or as a board, with a detail panel, an editor and a
 * delete dialog over them. The page owns the state of all of these: cards, menus and the panel
 * only call the shared actions, which set that state or start a mutation. Selecting a task opens
 * the panel, and the panel gets an id only while the list still holds that task. Without tasks,
 * the body falls back to loading, failure or the empty state.
 */
import { type MouseEvent, useEffect, useMemo, useRef, useState } from "react";
import { openChat } from "../../chat/openers/openChat.ts";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { useLastingState } from "../../shell/state/lastingState.tsx";
import { FailedState } from "../../shell/states/FailedState.tsx";
import { LoadingState } from "../../shell/states/LoadingState.tsx";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../ui-kit/navigation/Tabs.tsx";
import { onFreeEscape } from "../../ui-kit/onFreeEscape.ts";
import { useAssistantPanelStore } from "../../workbench/assistant/useAssistantPanelStore.ts";
import { TaskBoard } from "./board/TaskBoard.tsx";
import { type CalendarMode, ScheduleCalendarView } from "./calendar/ScheduleCalendarView.tsx";
import { DeleteTaskDialog } from "./DeleteTaskDialog.tsx";
import { runAndFollow } from "./detail/runWatch.ts";
import { TaskDetailPanel } from "./detail/TaskDetailPanel.tsx";
import { TaskEditorDialog } from "./editor/TaskEditorDialog.tsx";
import { CreateTaskButton } from "./header/CreateTaskButton.tsx";
import { KeepAwakeSwitch } from "./header/KeepAwakeSwitch.tsx";
import { ScheduleEmptyState } from "./ScheduleEmptyState.tsx";
import { scheduleTexts } from "./scheduleTexts.ts";
import type { ScheduledTaskItem } from "./service/ScheduledTask.ts";
import { useRunTaskNow, useSwitchTask } from "./service/scheduleMutations.ts";
import { useScheduledTasks } from "./service/scheduleQueries.ts";
import type { TaskActions } from "./TaskActions.ts";
import { useViewAnalytics } from "./useViewAnalytics.ts";

type TopTab = "calendar" | "board";

/**
 * Translates the calendar's mode into the name used for analytics: "grid" is reported as
 * "calendar". The board isn't a mode and is named where the view is reported.
 */
const VIEW_TYPES = { grid: "calendar", timeline: "timeline" } as const;

/** What the agent does by itself. A list that can't be read anew stays on show. */
export function ScheduledTasksPage() {
  const { t } = useTranslation("schedule");
  const texts = useTexts(scheduleTexts);
  const list = useScheduledTasks();
  // Undefined until the first read succeeds, so hasTasks is false both then and for a list that is
  // really empty; body() tells the two apart.
  const tasks = list.tasks ?? [];
  const hasTasks = tasks.length > 0;
  const [topTab, setTopTab] = useState<TopTab>("calendar");
  const [calendarMode, setCalendarMode] = useState<CalendarMode>("grid");
  // May still name a task that has been deleted. The check against the list below keeps such an id
  // from reaching the panel.
  const [selectedId, setSelectedId] = useState<string | null>(null);
  /** Without an id it makes a new task. */
  const [editor, setEditor] = useLastingState<{ taskId?: string } | undefined>("task-editor", undefined);
  const [taskToDelete, setTaskToDelete] = useState<Pick<ScheduledTaskItem, "id" | "name">>();
  // The panel of a task closes once that is deleted, here or by the chat.
  const isThere = list.data?.some(({ id }) => id === selectedId);
  useViewAnalytics(hasTasks, topTab === "board" ? "task_card" : VIEW_TYPES[calendarMode]);

  // Only the functions are taken from the mutations. The result object changes with the mutation's
  // status, and as a dependency it would rebuild the actions at each run or switch.
  const { mutate: switchTask } = useSwitchTask();
  const { mutateAsync: runTaskNow } = useRunTaskNow();
  // Kept as one object because the cards are memoized and compare it by identity; a new one at
  // each render would draw every card on show again.
  const actions = useMemo((): TaskActions => {
    async function startRun(id: string) {
      const run = await runTaskNow(id);
      // The chat that is open shows the run as it begins.
      const { selectedSessionId } = useAssistantPanelStore.getState();
      // A run without a session, or with one other than the selected, leaves the chat as it is, so
      // starting a task doesn't pull the user out of another conversation.
      if (run.sessionId && run.sessionId === selectedSessionId) openChat({ sessionId: run.sessionId });
      return run;
    }
    return {
      open(id) {
        setSelectedId(id);
        trackTelemetryEvent("scheduled_task_detail_opened", { task_id: id });
      },
      // Selects the task before the run starts, so the panel is already there while the request is
      // out.
      runNow(id) {
        setSelectedId(id);
        void runAndFollow(id, () => startRun(id));
      },
      // Closes the panel first, so the editor doesn't open over the details of the same task.
      edit(taskId) {
        setSelectedId(null);
        setEditor({ taskId });
      },
      askToDelete: setTaskToDelete,
      switchTo: (id, enabled) => switchTask({ id, enabled }),
    };
  }, [runTaskNow, switchTask, setEditor]);
  // Needed to ask, at the moment Escape is pressed, whether the page is visible; it can be mounted
  // and hidden.
  const page = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Behind another tab it stays.
    if (selectedId) return onFreeEscape(() => page.current?.checkVisibility() && setSelectedId(null));
  }, [selectedId]);
  /** A press beside the panel closes it, unless it shows another task there. */
  function closePanelBeside({ currentTarget, target }: MouseEvent): void {
    // React passes clicks from portals up the component tree, so a press in a dialog or an open
    // menu arrives here although its element lies outside the page. Without this check, it would
    // close the panel.
    const isOnPage = currentTarget.contains(target as Element);
    // A click on a card reaches the card first, which selects its task, and then comes here. Were
    // [data-task] not exempt, this later null would win and the panel would never open from a
    // card.
    if (isOnPage && !(target as Element).closest("[data-task], [data-slot=task-panel]")) setSelectedId(null);
  }

  // The order matters: tasks in hand come first, so a failed or running refetch doesn't replace
  // them. Pending and failed then cover a first read, and only a list that was read and is empty
  // gets to the suggestions.
  function body() {
    if (hasTasks) {
      return (
        <>
          <TabsContent value="calendar" className="m-0 flex min-h-0 flex-1 flex-col p-0">
            {topTab === "calendar" && (
              <ScheduleCalendarView
                tasks={tasks}
                mode={calendarMode}
                onModeChange={setCalendarMode}
                onChoose={({ taskId }) => actions.open(taskId)}
                onCreate={() => setEditor({})}
              />
            )}
          </TabsContent>
          <TabsContent value="board" className="m-0 min-h-0 flex-1 overflow-y-auto p-0">
            {topTab === "board" && <TaskBoard tasks={tasks} actions={actions} />}
          </TabsContent>
        </>
      );
    }
    if (list.isPending) return <LoadingState className="flex-1" />;
    if (list.isLoadingError) {
      const retry = { isRetrying: list.isFetching, onRetry: list.refetch };
      return <FailedState className="flex-1" title={texts("tasksLoadFailed")} {...retry} />;
    }
    return <ScheduleEmptyState />;
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the panel's way out for the mouse
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape is its way out for keys
    <div ref={page} data-slot="schedule-page" className="relative h-full overflow-hidden" onClick={closePanelBeside}>
      <Tabs value={topTab} onValueChange={(tab) => setTopTab(tab === "board" ? tab : "calendar")} className="h-full">
        <header className="page-x flex flex-wrap items-center gap-x-4 gap-y-2 border-border border-b py-4">
          <h1 className="whitespace-nowrap font-semibold text-xl">{t("scheduledTasks")}</h1>
          {hasTasks && (
            <TabsList className="h-9 w-auto *:flex-none">
              <TabsTrigger value="calendar">{t("calendarTab")}</TabsTrigger>
              <TabsTrigger value="board">{t("tasksTab")}</TabsTrigger>
            </TabsList>
          )}
          <div className="ml-auto flex items-center gap-4">
            <KeepAwakeSwitch />
            {hasTasks && <CreateTaskButton onCreateManually={() => setEditor({})} />}
          </div>
        </header>
        {body()}
      </Tabs>
      <TaskDetailPanel taskId={isThere ? selectedId : null} tasks={tasks} actions={actions} />
      {editor && (
        <TaskEditorDialog
          taskId={editor.taskId}
          onClose={() => setEditor(undefined)}
          onCreated={() => setTopTab("calendar")}
        />
      )}
      {taskToDelete && <DeleteTaskDialog task={taskToDelete} onClose={() => setTaskToDelete(undefined)} />}
    </div>
  );
}
