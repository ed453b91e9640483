import { union } from "es-toolkit";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import { type Task, TaskTable } from "./TaskTable.ts";

export function taskOf({ turn, store, parent }: ToolRun): Task | undefined {
  const id = turn.taskId ?? parent?.turn.taskId;
  return id ? new TaskTable(store).find(id) : undefined;
}

export const hasLeaveInTask = (leave: string, run: ToolRun) => taskOf(run)?.leaves?.includes(leave) === true;

/** Nobody is there when a task's later runs need what the user has allowed all of them. */
export function noteLeaveInTask(leave: string, run: ToolRun): void {
  const task = taskOf(run);
  if (task) new TaskTable(run.store).save({ ...task, leaves: union(task.leaves ?? [], [leave]) });
}
