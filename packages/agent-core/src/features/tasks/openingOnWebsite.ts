import { openingOf } from "../../conversation/tools/addressReach.ts";
import { lastAllowedBy } from "../../conversation/tools/leave.ts";
import type { Operation, ToolScope } from "../../conversation/tools/Tool.ts";
import { hasLeaveInTask, noteLeaveInTask, taskOf } from "./leaveInTask.ts";

const leaveFor = ({ host }: URL) => `open ${host}`;

/** A catalogue has thirty pages. The user may allow all of a website: in this turn or, in a task, in each of its runs. */
export function openingOnWebsite(address: URL, scope: ToolScope): Operation | undefined {
  const { run } = scope;
  const opening = openingOf(address, scope);
  if (!opening) return undefined;
  const leave = leaveFor(address);
  const label = run.say(taskOf(run) ? "tasks.allowInTask" : "web.allowWebsite");
  const isAllowed = opening.isAllowed || lastAllowedBy(leave, run) !== undefined || hasLeaveInTask(leave, run);
  return { ...opening, widerLeave: { actionId: leave, label }, isAllowed };
}

export function noteWebsiteInTask(address: URL, scope: ToolScope): void {
  noteLeaveInTask(leaveFor(address), leaveFor(address), scope);
}
