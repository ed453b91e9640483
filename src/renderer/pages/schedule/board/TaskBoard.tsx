import { useDeferredValue } from "react";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import type { TaskActions } from "../TaskActions.ts";
import { TaskCard } from "./TaskCard.tsx";

/** More than a large screen shows. */
const FIRST_CARDS = 60;

export function TaskBoard({ tasks, actions }: { tasks: ScheduledTaskItem[]; actions: TaskActions }) {
  // The others follow without holding up the window.
  const showsAll = useDeferredValue(true, false);
  return (
    <div className="grid grid-cols-[repeat(auto-fill,minmax(--spacing(75),1fr))] gap-4 p-6">
      {(showsAll ? tasks : tasks.slice(0, FIRST_CARDS)).map((task) => (
        <TaskCard key={task.id} task={task} actions={actions} />
      ))}
    </div>
  );
}
