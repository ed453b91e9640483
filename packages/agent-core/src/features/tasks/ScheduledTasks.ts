/*
 * Keeps the scheduled tasks, answers questions about them and their executions, and hands the work
 * to a runner and a scheduler that share its two tables. Creating and updating go through one path
 * that checks what has changed, settles the request, plans the next time, stores the task and
 * wakes the scheduler. What callers get back is a description put together from the stored task,
 * the model catalog and the latest execution, so a task's runtime status is derived, not stored.
 * `start` has to settle the stored tasks before the runner and the scheduler begin.
 */
import { rm } from "node:fs/promises";
import {
  type CheckedControlParams,
  type ControlPage,
  type CronTask,
  type CronTaskExecution,
  PERSONAL_SOURCE,
  type PickedSkill,
  type StoredCronTaskRequestTemplate,
} from "@korvane/protocol";
import { escapeRegExp, isEqual, omitBy } from "es-toolkit";
import { modelRefusal } from "../../conversation/chat/ChatRefusal.ts";
import type { Conversations } from "../../conversation/turn/Conversations.ts";
import { millisecondsBetween } from "../../conversation/turn/Transcript.ts";
import { ControlRefusal } from "../../ground/control/ControlPlane.ts";
import { DEFAULT_AGENT_ID } from "../../ground/store/agentDatabases.ts";
import { type Task, TaskTable } from "../../ground/store/TaskTable.ts";
import type { FeatureServices } from "../FeatureServices.ts";
import { asPageWrites, CronSchedule, CronSyntaxError } from "./CronSchedule.ts";
import { type Execution, ExecutionTable } from "./ExecutionTable.ts";
import { Scheduler } from "./Scheduler.ts";
import { TaskRunner } from "./TaskRunner.ts";
import type { TimeZone } from "./TimeZone.ts";
import { keepPastedPictures } from "./taskFiles.ts";
import { templateFromSession } from "./templateFromSession.ts";

export type TaskChanges = CheckedControlParams<"cronTask", "update">;

/** What the pages and the model can do with a company's tasks. Says no with a `ControlRefusal`. */
export class ScheduledTasks {
  readonly #tasks: TaskTable;
  readonly #executions: ExecutionTable;
  readonly #runner: TaskRunner;
  readonly #scheduler: Scheduler;

  constructor(
    private readonly services: FeatureServices,
    conversations: Conversations,
  ) {
    this.#tasks = new TaskTable(services.store);
    this.#executions = new ExecutionTable(services.store.sql);
    this.#runner = new TaskRunner(services, conversations, this.#tasks, this.#executions);
    this.#scheduler = new Scheduler(services, this.#tasks, this.#runner);
  }

  /**
   * Read from the scheduler at each use, so that checking a schedule and listing its times go by
   * the zone that the scheduler has at that moment.
   */
  get zone(): TimeZone {
    return this.#scheduler.zone;
  }

  /**
   * The order matters: the stored requests are settled before a run can take one up. The runner
   * gets its way back to the scheduler only here, as a callback, because the scheduler is built
   * with the runner and can't exist before it.
   */
  start(): void {
    this.#settleEarlierTasks();
    this.services.skills.onDidRename((oldName, newName) => this.#renameSkill(oldName, newName));
    this.#runner.start(() => this.#scheduler.look());
    this.#scheduler.start();
  }

  create(fields: CheckedControlParams<"cronTask", "create">): CronTask {
    const { newId, timestamp } = this.services.surroundings;
    const { agentId = DEFAULT_AGENT_ID, boundSessionId = null } = fields;
    const createdAt = timestamp();
    // There is no earlier task to compare with, so `#save` checks each of its fields that is set.
    // `next` starts as null and is filled in when the task is planned.
    return this.#save({ ...fields, id: newId(), agentId, boundSessionId, next: null, createdAt, updatedAt: createdAt });
  }

  update(changes: TaskChanges & Pick<Task, "isImported">): CronTask {
    const before = this.#require(changes.id);
    // An undefined change means "leave it", while null is a value and replaces the old one.
    const task: Task = { ...before, ...omitBy(changes, (value) => value === undefined) };
    if (task.requestTemplate.input !== before.requestTemplate.input) task.leaves = [];
    // Taken from the changes even when it is missing there: the old name would otherwise stand
    // beside the new model.
    if (task.modelRef !== before.modelRef) task.modelDisplayName = changes.modelDisplayName;
    // A session keeps the project that it was first bound to, and whose words its messages are.
    const isOther = projectOf(task) !== projectOf(before) || (before.isImported && !task.isImported);
    // A session named in the same change is kept, since the caller has chosen it for the new
    // project. The policy of a new session per run clears even that one.
    const leavesSession = isOther && !changes.boundSessionId;
    if (leavesSession || task.sessionPolicy === "new_session_per_run") task.boundSessionId = null;
    const saved = this.#save({ ...task, updatedAt: this.services.surroundings.timestamp() }, before);
    // Only the step from enabled to disabled goes further. The task is then described anew, since
    // its runtime status comes from the executions, among which the queued ones have just been
    // cancelled.
    if (task.status === "enabled" || before.status === "disabled") return saved;
    this.#runner.cancelQueued(task.id);
    return this.get(task.id);
  }

  /** A turn that is under way goes on in its session, where it can be stopped like any other. */
  delete(id: string): void {
    this.#require(id);
    // The messages of its runs show its pictures.
    const isShown = this.#executions
      .list({ taskId: id })
      .items.some(({ sessionId }) => sessionId && this.services.store.sessions.find(sessionId));
    // Whether a session still shows the pictures had to be found out first, because this removes
    // the executions that name the sessions.
    this.services.store.atomically(() => {
      this.#executions.removeOf(id);
      this.#tasks.remove(id);
    });
    if (isShown) return;
    const { store, log } = this.services;
    // Not awaited, so the task is gone for the caller before its folder is. A folder that doesn't
    // exist is no error, and a failure is only logged.
    rm(store.folder.ofTask(id), { recursive: true, force: true, maxRetries: 3 }).catch((error) =>
      log.failure("a deleted task's folder was left behind", error),
    );
  }

  get(id: string): CronTask {
    return this.#describe(this.#require(id));
  }

  /** In milliseconds; fewer for a task that is paused or runs only when asked. */
  nextTimesOf({ cron, nextExecutionTime }: CronTask, count: number): number[] {
    // The stored next time is itself the first of them: with "0 9 * * *", a next time on 1 March
    // and a count of 3, the result is nine o'clock on 1, 2 and 3 March.
    if (!cron || !nextExecutionTime) return [];
    return new CronSchedule(cron).timesFrom(Date.parse(nextExecutionTime), this.zone, count);
  }

  /** Newest first. */
  list({ page, pageSize, keyword = "", ...wanted }: CheckedControlParams<"cronTask", "list">): ControlPage<CronTask> {
    // Tasks are described before they are filtered, because `runtimeStatus` exists only in the
    // description. A filter that isn't set lets everything pass, as does an empty keyword. The
    // total is counted before the page is cut: page 2 of 20 takes the indexes 20 to 39.
    const found = this.#tasks
      .newestFirst()
      .map((task) => this.#describe(task))
      .filter(
        (task) =>
          `${task.name}\n${task.requestTemplate.input}`.toLowerCase().includes(keyword.toLowerCase()) &&
          (["status", "runtimeStatus", "agentId"] as const).every((key) => !wanted[key] || wanted[key] === task[key]),
      );
    return { items: found.slice((page - 1) * pageSize, page * pageSize), page, pageSize, total: found.length };
  }

  /** Also for a task that is disabled. Its schedule stays as it is. */
  runNow(id: string): CronTaskExecution {
    const task = this.#require(id);
    this.#runner.dropUnanswerable(id);
    const { executionId } = this.#runner.enqueue(task, "manual");
    this.#runner.startQueued();
    // Looked up again after the start, so that the answer shows how the execution stands now and
    // not how it was queued.
    return this.execution(executionId);
  }

  /** For whoever names them from memory. */
  requireSkills(names: string[]): void {
    // The names carry no source here. Those that are missing are refused together, in one message.
    const { missingSkills } = this.services.skills.forModel(names.map((skillId) => ({ skillId })));
    if (missingSkills.length === 0) return;
    throw new ControlRefusal("NOT_FOUND", `Unknown skills: ${missingSkills.map(({ skillId }) => skillId).join(", ")}`);
  }

  templateFrom(sessionId: string): StoredCronTaskRequestTemplate {
    return templateFromSession(this.services, sessionId);
  }

  execution(id: string): CronTaskExecution {
    const execution = this.#executions.find(id);
    if (!execution) throw new ControlRefusal("NOT_FOUND", `Unknown execution: ${id}`);
    return describeExecution(execution);
  }

  executions(params: CheckedControlParams<"cronTaskExecution", "list">): ControlPage<CronTaskExecution> {
    const page = this.#executions.list(params);
    return { ...page, items: page.items.map(describeExecution) };
  }

  /**
   * Earlier versions left a task's pasted pictures where the system removes them, its skills without a source, and its days
   * as the agent had written them.
   */
  #settleEarlierTasks(): void {
    const { log } = this.services;
    for (const task of this.#tasks.newestFirst()) {
      // Caught for each task on its own, so that one that can't be settled neither holds up the
      // others nor keeps `start` from going on. An equal result isn't written.
      try {
        const settled = this.#settled(task);
        if (!isEqual(settled, task)) this.#tasks.save(settled);
      } catch (error) {
        log.failure("a task stays as an earlier version left it", error);
      }
    }
  }

  /** With a time that its page can show, and a request that each run finds whole. */
  #settled(task: Task): Task {
    // Runs at the start and again at each `#save`, so settling a settled task should change
    // nothing. Without requested skills, the spread adds no key, and a task without a cron keeps
    // its empty value.
    const { store, skills } = this.services;
    const { requestedSkills } = task.requestTemplate;
    const located = requestedSkills && { requestedSkills: skills.located(requestedSkills) };
    const requestTemplate = keepPastedPictures({ ...task.requestTemplate, ...located }, store.folder.ofTask(task.id));
    return { ...task, cron: task.cron && asPageWrites(task.cron), requestTemplate };
  }

  /** Its chip stands in the request's text, too. */
  #renameSkill(oldName: string, newName: string): void {
    const isRenamed = ({ skillId, source }: PickedSkill) => skillId === oldName && source === PERSONAL_SOURCE;
    // In an address or a path, the same word is another thing.
    const chip = new RegExp(`(?<![\\w./:-])/${escapeRegExp(oldName)}(?![\\w:/-])`, "g");
    for (const task of this.#tasks.newestFirst()) {
      const { requestedSkills = [], input } = task.requestTemplate;
      if (!requestedSkills.some(isRenamed)) continue;
      // When "notes" becomes "memo", "use /notes." turns into "use /memo.", while "src/notes" and
      // "/notes/a" stay. The replacement is a function so that a "$" in the new name is taken
      // literally.
      const requestTemplate = {
        ...task.requestTemplate,
        input: input.replace(chip, () => `/${newName}`),
        requestedSkills: requestedSkills.map((it) => (isRenamed(it) ? { ...it, skillId: newName } : it)),
      };
      // Goes straight to the table and not through `#save`: a rename neither checks the task again
      // nor plans it anew, and `updatedAt` stays.
      this.#tasks.save({ ...task, requestTemplate });
    }
  }

  #require(id: string): Task {
    const task = this.#tasks.find(id);
    if (!task) throw new ControlRefusal("NOT_FOUND", `Unknown scheduled task: ${id}`);
    return task;
  }

  /** Only what has changed is checked: a task whose model is gone can still be renamed or paused. */
  #save(task: Task, before?: Task): CronTask {
    const isNew = (key: keyof Task) => task[key] !== before?.[key];
    if (isNew("cron") && task.cron) this.requireSchedule(task.cron);
    if (isNew("modelRef")) this.#checkModel(task);
    if (isNew("agentId")) this.#checkAgent(task.agentId);
    if (isNew("boundSessionId") && task.boundSessionId) this.#checkSession(task.boundSessionId);
    // Settled before it is planned, since settling may rewrite the cron text. A change that
    // touches neither cron nor status, like a new name, keeps the planned time. The scheduler is
    // told after the write, so that it finds the new plan.
    const settled = this.#settled(task);
    const planned = isNew("cron") || isNew("status") ? this.#scheduler.planned(settled) : settled;
    const saved = this.#tasks.save(planned);
    this.#scheduler.lookSoon();
    return this.#describe(saved);
  }

  requireSchedule(cron: string): void {
    try {
      const next = new CronSchedule(cron, { isNew: true }).nextAfter(this.services.surroundings.now(), this.zone);
      if (next === null) throw new CronSyntaxError("that day never comes");
    } catch (error) {
      if (!(error instanceof CronSyntaxError)) throw error;
      throw new ControlRefusal("INVALID_PARAMS", `The schedule "${cron}" can't be used: ${error.message}`);
    }
  }

  #checkModel({ modelRef, modelDisplayName = modelRef }: Task): void {
    if (this.services.catalog.isAvailable(modelRef)) return;
    throw new ControlRefusal("INVALID_STATE", modelRefusal(this.services.store, modelDisplayName).message);
  }

  #checkAgent(id: string): void {
    if (this.services.store.agents.find(id)) return;
    throw new ControlRefusal("NOT_FOUND", `Unknown agent: ${id}`);
  }

  #checkSession(id: string): void {
    const { parent, archived } = this.services.store.sessions.require(id);
    if (parent || archived) throw new ControlRefusal("INVALID_STATE", "That session takes no messages");
  }

  /**
   * `next`, `leaves`, `isImported` and `due` are taken out here so that they don't reach the
   * caller.
   */
  #describe({ modelRef, modelDisplayName, next, leaves: _, isImported: __, due: ___, ...task }: Task): CronTask {
    const latest = this.#executions.latestOf(task.id);
    const hasFailed = latest?.status === "failed" || latest?.status === "startup_failed";
    // Skipped executions don't count as the latest, so a failure followed by a skipped one still
    // reads as "error". A task that has never run has no latest and is "idle", since undefined
    // isn't null. The stored model name is only a fallback for when the catalog gives none.
    return {
      ...task,
      model: { displayName: modelDisplayName, ...this.services.catalog.describe(modelRef) },
      runtimeStatus: latest?.finishedAt === null ? "running" : hasFailed ? "error" : "idle",
      nextExecutionTime: next ? new Date(next.at).toISOString() : null,
      lastTriggeredAt: latest?.triggeredAt ?? null,
      lastExecutionStatus: latest?.status ?? null,
      lastError: latest?.error ?? null,
    };
  }
}

const projectOf = (task: Task) => task.requestTemplate.data?.project?.projectPath;

/**
 * The turn stays internal. An execution has a duration only once it has both started and finished;
 * a skipped one, which never starts, gets null.
 */
function describeExecution({ turnId: _, ...execution }: Execution): CronTaskExecution {
  const { startedAt, finishedAt } = execution;
  return { ...execution, durationMs: startedAt && finishedAt ? millisecondsBetween(startedAt, finishedAt) : null };
}
