import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import type { TaskActions } from "../TaskActions.ts";
import { TaskCard } from "./TaskCard.tsx";

export function TaskBoard({ tasks, actions }: { tasks: ScheduledTaskItem[]; actions: TaskActions }) {
  return (
    <div className="grid grid-cols-[repeat(auto-fill,minmax(--spacing(75),1fr))] gap-4 p-6">
      {tasks.map((task) => (
        <TaskCard key={task.id} task={task} actions={actions} />
      ))}
    </div>
  );
}
