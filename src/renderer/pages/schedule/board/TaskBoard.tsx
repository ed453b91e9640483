/*
 * Lays the tasks out as a grid of cards that fills the width. Only the first cards up to a growing
 * count are rendered, so a long list needn't be mounted all at once.
 */
import { useGrowingCount } from "../../../ui-kit/useGrowingCount.ts";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import type { TaskActions } from "../TaskActions.ts";
import { TaskCard } from "./TaskCard.tsx";

/** More than a large screen shows. */
const CARDS_A_FRAME = 60;

export function TaskBoard({ tasks, actions }: { tasks: ScheduledTaskItem[]; actions: TaskActions }) {
  const count = useGrowingCount(tasks.length, CARDS_A_FRAME);
  return (
    <div className="grid grid-cols-[repeat(auto-fill,minmax(--spacing(75),1fr))] gap-4 p-6">
      {tasks.slice(0, count).map((task) => (
        <TaskCard key={task.id} task={task} actions={actions} />
      ))}
    </div>
  );
}
