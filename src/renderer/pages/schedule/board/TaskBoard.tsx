import { useEffect, useState } from "react";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import type { TaskActions } from "../TaskActions.ts";
import { TaskCard } from "./TaskCard.tsx";

/** More than a large screen shows. */
const CARDS_A_FRAME = 60;

export function TaskBoard({ tasks, actions }: { tasks: ScheduledTaskItem[]; actions: TaskActions }) {
  const [count, setCount] = useState(CARDS_A_FRAME);
  const isWhole = count >= tasks.length;
  // All at once would hold up the window.
  useEffect(() => {
    if (isWhole) return;
    const frame = requestAnimationFrame(() => setCount(count + CARDS_A_FRAME));
    return () => cancelAnimationFrame(frame);
  }, [count, isWhole]);

  return (
    <div className="grid grid-cols-[repeat(auto-fill,minmax(--spacing(75),1fr))] gap-4 p-6">
      {tasks.slice(0, count).map((task) => (
        <TaskCard key={task.id} task={task} actions={actions} />
      ))}
    </div>
  );
}
