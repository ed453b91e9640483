/*
 * Lets the model manage scheduled tasks through one tool, whose action field picks what happens. A
 * call goes through two stages: the first checks the arguments and words a change as an operation,
 * the second carries the action out on the ScheduledTasks that was passed in. Problems found in
 * the first stage only leave the operation out, so creating and updating check again in the
 * second, where an error is thrown on. What the model gets back is a reduced form of tasks and
 * executions, with times written in the user's zone.
 */
import {
  CheckError,
  CronSessionPolicy,
  type CronTask,
  type CronTaskExecution,
  checked,
  cronTaskOperations,
  nonBlankText,
  openRecord,
  type PickedSkill,
  z,
} from "@korvane/protocol";
import { attempt, omit, pick, unionBy } from "es-toolkit";
import { lastingChange } from "../../conversation/tools/lastingChange.ts";
import { defineTool, type Operation, type Tool, type ToolRun, type ToolScope } from "../../conversation/tools/Tool.ts";
import { ControlRefusal } from "../../ground/control/ControlPlane.ts";
import { cronInWords } from "./cronInWords.ts";
import type { ScheduledTasks } from "./ScheduledTasks.ts";
import { withFilesNamed } from "./taskFiles.ts";

const MOST_LISTED = 100;
const RECENT_EXECUTIONS = 10;
/** Enough to see that "0 9 1-7 * 1" is each Monday and also each of the first seven days. */
const TIMES_SHOWN = 5;

const NewTask = openRecord({
  name: nonBlankText,
  cron: z.string().nullable().describe("Five fields, in the user's time zone. Null: the task runs only when asked."),
  input: nonBlankText.describe(
    "The instruction of each run, which sees nothing of this chat but the attached files whose paths it names.",
  ),
  requestedSkills: z
    .array(z.string())
    .describe("Names of skills to follow. A new task also has those of this session."),
  sessionPolicy: CronSessionPolicy.describe(
    "reuse_bound_session for runs that go on from what the earlier ones found, or in their files, such as a table.",
  ),
}).partial({ requestedSkills: true, sessionPolicy: true });
/**
 * One shape serves both create and update, so here even the name may be absent. What a new task
 * can't do without is checked against NewTask later.
 */
const TaskFields = NewTask.partial();
type TaskFields = z.infer<typeof TaskFields>;

const CronArguments = openRecord({
  action: z.enum(["create", "list", "get", "update", "pause", "resume", "delete", "run_now"]),
  id: nonBlankText.optional().describe("The task, for every action but create and list."),
  task: TaskFields.default({}).describe("For create, and for update the fields to change."),
});
type CronArguments = z.infer<typeof CronArguments>;

export function cronTool(tasks: ScheduledTasks): Tool {
  return defineTool({
    name: "cron",
    // An execution's summary retells what that run has read.
    resultOrigin: ({ executions }) => (executions === undefined ? "ours" : "mixed"),
    description: "Creates, lists, changes, runs and deletes scheduled tasks.",
    writes: true,
    needsMainSession: true,
    args: CronArguments,
    prepare(args, scope) {
      // The error is caught rather than thrown, and its presence alone matters here. For create
      // and update, the work below meets the same check again and reports it.
      const [problem] = attempt(() => requireSound(tasks, args));
      return {
        // What can't be done needn't be asked about.
        operation: problem ? undefined : operationOf(tasks, args, scope.run),
        work: async () => ({ ok: true, data: carryOut(tasks, args, scope) }),
      };
    },
  });
}

function requireSound(tasks: ScheduledTasks, { action, id, task }: CronArguments): void {
  // A create without name, cron or input fails here, since TaskFields let it through. A cron of
  // null passes, but a missing one doesn't: the model has to say that a task runs only when asked.
  if (action === "create") checked(openRecord({ task: NewTask }), { task });
  else if (action !== "list") tasks.get(id ?? "");
  if (task.cron) tasks.requireSchedule(task.cron);
  if (task.requestedSkills) tasks.requireSkills(task.requestedSkills);
}

function operationOf(tasks: ScheduledTasks, { action, id, task }: CronArguments, run: ToolRun): Operation | undefined {
  if (action === "list" || action === "get") return undefined;
  // A create goes by the new name even if an id was sent along. An update that renames shows the
  // stored name here, while the new one appears among the details.
  const name = id && action !== "create" ? tasks.get(id).name : task.name;
  const doing = run.say(`actions.${action}`);
  // Null gives the words for a manual start, and a cron such as "0 9 * * mon-fri" gives "Weekdays
  // at 09:00" in English. An absent one stays undefined, so an update that leaves the time alone
  // shows none.
  const time = task.cron === null ? run.say("schedule.manualTrigger") : task.cron && cronInWords(task.cron, run.say);
  const mode = {
    new_session_per_run: "schedule.sessionModeNew",
    reuse_bound_session: "schedule.sessionModeReuse",
  } as const;
  const sessionPolicy = task.sessionPolicy && run.say(mode[task.sessionPolicy]);
  // The order counts: the worded time and session policy come after the task's fields and replace
  // their raw values.
  const details = { action: doing, ...task, ...(time && { cron: time }), sessionPolicy };
  return lastingChange("task", run, run.say("tasks.change"), name || doing, details);
}

function carryOut(tasks: ScheduledTasks, { action, id, task }: CronArguments, scope: ToolScope) {
  const shown = (found: CronTask) => taskForModel(found, tasks);
  const planned = (changed: CronTask) => {
    const times = tasks.nextTimesOf(changed, TIMES_SHOWN).map((time) => tasks.zone.describeWithWeekday(time));
    return { task: { ...shown(changed), nextRuns: times } };
  };
  if (action === "create") return planned(createAndReport(tasks, task, scope));
  if (action === "list") {
    const { items, total } = tasks.list({ page: 1, pageSize: MOST_LISTED });
    return { tasks: items.map(shown), total };
  }
  // Create and list have returned by now, and each action left works on one task. This also
  // narrows the id to a string for the calls below.
  if (!id) throw new Error(`The action ${action} needs the task's id.`);
  switch (action) {
    case "get": {
      const { items } = tasks.executions({ taskId: id, pageSize: RECENT_EXECUTIONS });
      return { task: shown(tasks.get(id)), executions: items.map((run) => runForModel(run, tasks)) };
    }
    case "update":
      requireSound(tasks, { action, id, task });
      return planned(update(tasks, id, task, scope.run));
    case "pause":
    case "resume":
      return { task: shown(tasks.update({ id, status: action === "pause" ? "disabled" : "enabled" })) };
    case "delete":
      tasks.delete(id);
      return { id, deleted: true };
    case "run_now":
      return { execution: runForModel(tasks.runNow(id), tasks) };
  }
}

function createAndReport(tasks: ScheduledTasks, fields: TaskFields, { run, toolCallId }: ToolScope): CronTask {
  const { sessionId, modelRef } = run.turn;
  const report = (outcome: { result: "success"; task_id: string } | { result: "failure"; error_code: string }) =>
    run.services.main.track("scheduled_task_created_from_chat", {
      session_id: sessionId,
      task_type: "agent_scheduled_task",
      schedule_type: fields.cron ? "cron" : "manual",
      timezone: tasks.zone.name,
      create_method: "chat",
      creation_request_id: toolCallId,
      ...outcome,
    });
  try {
    // Inside the try, so that a create refused by the check is reported as a failure, too.
    requireSound(tasks, { action: "create", task: fields });
    const { name, cron, input, requestedSkills = [], sessionPolicy = "new_session_per_run" } = fields;
    const inherited = tasks.templateFrom(sessionId);
    // Skills are matched by id, whether given as a name or as a picked skill, and the first one
    // stays. With a picked "a" inherited and "a" and "b" requested, the result is the picked "a"
    // and the name "b".
    const skills = unionBy<string | PickedSkill, string>(inherited.requestedSkills ?? [], requestedSkills, (skill) =>
      typeof skill === "string" ? skill : skill.skillId,
    );
    const requestTemplate = { ...inherited, ...withFilesNamed({ ...inherited, input }, run), requestedSkills: skills };
    const params = { name, cron, requestTemplate, sessionPolicy, modelRef, agentId: run.session.agentId };
    const task = tasks.create(checked(cronTaskOperations.create.params, params));
    report({ result: "success", task_id: task.id });
    return task;
  } catch (error) {
    const code = error instanceof CheckError ? "INVALID_PARAMS" : "INTERNAL_ERROR";
    // A refusal brings its own code, which goes before the two general ones. The error is thrown
    // on afterwards, so the report hides nothing from the caller.
    report({ result: "failure", error_code: error instanceof ControlRefusal ? error.code : code });
    throw error;
  }
}

/**
 * Unlike in a create, requested skills replace the stored ones instead of joining them, and an
 * empty list removes them all.
 */
function update(
  tasks: ScheduledTasks,
  id: string,
  { input, requestedSkills, ...fields }: TaskFields,
  run: ToolRun,
): CronTask {
  const before = tasks.get(id).requestTemplate;
  const wording = {
    ...(input !== undefined && withFilesNamed({ ...before, input }, run, before.input ?? "")),
    ...(requestedSkills && { requestedSkills }),
  };
  // New wording is laid over the stored template, so its other parts stay. If neither input nor
  // skills were given this is false, which spreads to nothing: a change of cron alone sends no
  // template.
  const template = Object.keys(wording).length > 0 && { requestTemplate: { ...before, ...wording } };
  return tasks.update(checked(cronTaskOperations.update.params, { id, ...fields, ...template }));
}

/**
 * With the files that its runs are given. The next time is given as the user's clock will show it, so that the model needn't
 * convert it.
 */
function taskForModel(task: CronTask, { zone }: ScheduledTasks) {
  // A file without a path is listed by its name. A task that has no next time keeps that empty
  // value instead of a date.
  return {
    ...pick(task, ["id", "name", "cron", "status", "sessionPolicy", "lastExecutionStatus", "lastError"]),
    input: task.requestTemplate.input,
    files: (task.requestTemplate.data?.context?.files ?? []).map(({ name, path = name }) => path),
    nextRun: task.nextExecutionTime && zone.describe(Date.parse(task.nextExecutionTime)),
    timeZone: zone.name,
  };
}

/** On the day that the user's clock showed. */
function runForModel(run: CronTaskExecution, { zone }: ScheduledTasks) {
  return { ...omit(run, ["startedAt", "finishedAt"]), triggeredAt: zone.describe(Date.parse(run.triggeredAt)) };
}
