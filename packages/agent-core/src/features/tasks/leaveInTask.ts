import { union } from "es-toolkit";
import { leaveIn } from "../../conversation/tools/pastCalls.ts";
import type { ToolRun, ToolScope } from "../../conversation/tools/Tool.ts";
import { type Task, TaskTable } from "./TaskTable.ts";

export function taskOf({ turn, store, parent }: ToolRun): Task | undefined {
  const id = turn.taskId ?? parent?.turn.taskId;
  return id ? new TaskTable(store).find(id) : undefined;
}

export function hasLeaveInTask(leave: string, run: ToolRun): boolean {
  const task = taskOf(run);
  return task?.leaves?.includes(leave) === true && !isSwitchedOff(task, run.parent ?? run);
}

/** Since the run began. One that is started by hand later is wanted. */
const isSwitchedOff = ({ status, updatedAt }: Task, { turn, store }: ToolRun) =>
  status === "disabled" && store.turns.logicalTurnOf(turn).some(({ startedAt }) => startedAt < updatedAt);

/**
 * Nobody is there when a task's later runs need what the user has allowed all of them. Only the very call that was so
 * allowed tells: by a later one, the task may have been told to do something else.
 */
export function noteLeaveInTask(leave: string, actionId: string, { run, toolCallId }: ToolScope): void {
  const task = taskOf(run);
  const isGiven = run.transcript
    .partsOf("action-approval")
    .some((it) => it.toolCallId === toolCallId && leaveIn(it) === actionId);
  if (task && isGiven) new TaskTable(run.store).save({ ...task, leaves: union(task.leaves ?? [], [leave]) });
}
