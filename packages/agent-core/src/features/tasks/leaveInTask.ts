import { union } from "es-toolkit";
import { openingOf } from "../../conversation/tools/addressReach.ts";
import { leaveIn } from "../../conversation/tools/pastCalls.ts";
import type { Operation, ToolRun, ToolScope } from "../../conversation/tools/Tool.ts";
import { type Task, TaskTable } from "./TaskTable.ts";

export function taskOf({ turn, store, parent }: ToolRun): Task | undefined {
  const id = turn.taskId ?? parent?.turn.taskId;
  return id ? new TaskTable(store).find(id) : undefined;
}

export function hasLeaveInTask(leave: string, run: ToolRun): boolean {
  const task = taskOf(run);
  return task?.leaves?.includes(leave) === true && !isSwitchedOff(task, run.parent ?? run);
}

/** What a card offers beside the yes for one call. */
export const inEveryRun = (leave: string, run: ToolRun) =>
  taskOf(run) && { widerLeave: { actionId: leave, label: run.say("tasks.allowInTask") } };

/** All runs may be allowed an address, but not the choice of links, by which a site could learn what was read. */
export function openingInTask(address: URL, scope: ToolScope): Operation | undefined {
  const opening = openingOf(address, scope);
  if (!opening || scope.sources.originOfAddress(address) !== "mixed") return opening;
  const leave = leaveToOpen(address);
  return hasLeaveInTask(leave, scope.run) ? undefined : { ...opening, ...inEveryRun(leave, scope.run) };
}

export const noteOpeningInTask = (address: URL, scope: ToolScope) =>
  noteLeaveInTask(leaveToOpen(address), leaveToOpen(address), scope);

const leaveToOpen = ({ href }: URL) => `open ${href}`;

/** Since the run began. One that is started by hand later is wanted. */
const isSwitchedOff = ({ status, updatedAt }: Task, { turn, store }: ToolRun) =>
  status === "disabled" && store.turns.logicalTurnOf(turn).some(({ startedAt }) => startedAt <= updatedAt);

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
