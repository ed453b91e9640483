import type { ScheduledTaskItem } from "./service/ScheduledTask.ts";

/** What can be done with a task, from its card and from its panel. The page hands out one object for its whole life. */
export interface TaskActions {
  open(id: string): void;
  /** Shows the task too, so that its run can be followed. */
  runNow(id: string): void;
  edit(id: string): void;
  askToDelete(task: Pick<ScheduledTaskItem, "id" | "name">): void;
  switchTo(id: string, enabled: boolean): void;
}
