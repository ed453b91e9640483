import type { ChatMessagePart, ChatRequestMessage, CronTriggerSource } from "@korvane/protocol";
import { ChatRefusal } from "../../conversation/chat/ChatRefusal.ts";
import { admitRequest } from "../../conversation/requests/admitRequest.ts";
import { hasFolder } from "../../conversation/requests/openTurn.ts";
import type { Conversations } from "../../conversation/turn/Conversations.ts";
import { resultOfTurn } from "../../conversation/turn/resultOfTurn.ts";
import { plainStartOf } from "../../ground/model/messageText.ts";
import { type Wording, wordingFor } from "../../ground/model/wording.ts";
import { isDiskFull } from "../../ground/store/isDiskFull.ts";
import type { Session } from "../../ground/store/Session.ts";
import type { Task, TaskTable } from "../../ground/store/TaskTable.ts";
import { isAtWork, type Turn } from "../../ground/store/Turn.ts";
import type { FeatureServices } from "../FeatureServices.ts";
import type { Execution, ExecutionTable } from "./ExecutionTable.ts";
import { missingFilesOf } from "./taskFiles.ts";

const SUMMARY_LENGTH = 200;
/** A model service takes only so many requests at once, and the user has some, too. */
const MOST_AT_WORK = 3;
const STOPS_BY_THE_APPLICATION = ["shutdown", "context_switch", "context_unload"];

type Ending = Pick<Execution, "status"> & Partial<Execution>;

/** Takes each execution from "queued" through an ordinary turn to its end. */
export class TaskRunner {
  constructor(
    private readonly services: FeatureServices,
    private readonly conversations: Conversations,
    private readonly tasks: TaskTable,
    private readonly executions: ExecutionTable,
  ) {}

  /**
   * Ends the executions whose turns a crash has ended, and from now on follows the others. `look` is called when a
   * queued one may have become free to start.
   */
  start(look: () => void): void {
    for (const execution of this.executions.open()) this.#followTurn(execution);
    this.conversations.onDidEndTurn(({ sessionId }) => {
      const open = this.executions.open();
      for (const execution of open) if (execution.sessionId === sessionId) this.#followTurn(execution);
      if (open.some(({ status }) => status === "queued")) setImmediate(look);
    });
    this.conversations.onDidArchive(() => setImmediate(look));
  }

  /** Stores an execution without starting it: "queued", or "skipped" while the one before is at work. */
  enqueue({ id: taskId, name: title }: Task, triggerSource: CronTriggerSource): Execution {
    const open = this.executions.openOf(taskId);
    // It is still to begin, and does the work of this time, too.
    if (open?.status === "queued") return open;
    const { newId, timestamp } = this.services.surroundings;
    const execution: Execution = {
      executionId: newId(),
      taskId,
      triggerSource,
      status: "queued",
      triggeredAt: timestamp(),
      startedAt: null,
      finishedAt: null,
      summary: null,
      error: null,
      sessionId: null,
      turnId: null,
    };
    if (!open) return this.executions.save(execution);
    const summary = this.#say("tasks.previousUnfinished");
    const isFirst = this.executions.list({ taskId, pageSize: 1 }).items[0]?.status !== "skipped";
    // What waits for the user stands in the inbox already.
    const isWaiting = this.services.store.turns.latestOf(open.sessionId ?? "")?.status === "waiting";
    if (isFirst && !isWaiting) this.services.inbox.raise({ id: "", title }, "failed", summary);
    return this.#end(execution, { status: "skipped", summary });
  }

  /** An execution stays queued while its task's session is busy, or while enough others are at work. */
  startQueued(): void {
    if (this.services.life.aborted) return;
    for (const execution of this.executions.open()) {
      const task = execution.status === "queued" && this.tasks.find(execution.taskId);
      if (task && this.#hasRoomFor(execution)) this.#startWhenFree(task, execution);
    }
  }

  /** In milliseconds; 0 before the first. */
  lastPlannedRunOf(taskId: string): number {
    return Date.parse(this.executions.lastPlannedRunOf(taskId) ?? "") || 0;
  }

  cancelQueued(taskId: string): void {
    const execution = this.executions.openOf(taskId);
    if (execution?.status === "queued") this.#end(execution, { status: "cancelled" });
  }

  /** A question in an archived session can't be answered, and would keep its task from ever running again. */
  dropUnanswerable(taskId: string): void {
    const open = this.executions.openOf(taskId);
    const session = open?.status === "running" ? this.services.store.sessions.find(open.sessionId ?? "") : undefined;
    if (session?.archived && session.status === "waiting") this.conversations.stop(session.id, "session_archived");
  }

  /** Whoever runs a task by hand waits for it. */
  #hasRoomFor({ triggerSource }: Execution): boolean {
    const { turns } = this.services.store;
    const atWork = this.executions.open().filter(({ turnId }) => turnId && turns.isRunning(turnId));
    return triggerSource === "manual" || atWork.length < MOST_AT_WORK;
  }

  #startWhenFree(task: Task, execution: Execution): void {
    const { store, surroundings } = this.services;
    const bound = task.boundSessionId ? store.sessions.find(task.boundSessionId) : undefined;
    const usable = bound?.archived ? undefined : bound;
    if (usable && isAtWork(store.turns.latestOf(usable.id))) {
      if (!execution.sessionId) this.executions.save({ ...execution, sessionId: usable.id });
      return;
    }
    const loss = this.#lossOf(task);
    if (loss) return void this.#failToStart(task, execution, loss);
    try {
      this.conversations.startUnasked(() => {
        const sessionId = (usable ?? this.#openSession(task)).id;
        const { turn } = admitRequest(this.services, requestOf(task, execution, sessionId), {
          taskId: task.id,
          due: task.due?.executionId === execution.executionId ? task.due.times : undefined,
        });
        this.executions.save({
          ...execution,
          status: "running",
          startedAt: turn.startedAt,
          sessionId,
          turnId: turn.id,
        });
        return turn;
      });
    } catch (error) {
      if (isDiskFull(error)) throw error;
      if (!(error instanceof ChatRefusal)) surroundings.reportDefect(error);
      this.#failToStart(task, execution, this.#reasonOf(error, task));
    }
  }

  #openSession(task: Task): Session {
    const { store, surroundings } = this.services;
    const createdAt = surroundings.timestamp();
    const session = store.sessions.create({
      id: surroundings.newId(),
      agentId: task.agentId,
      channel: "cron",
      createdAt,
      updatedAt: createdAt,
      title: task.name,
      isTitleSettled: true,
    });
    if (task.sessionPolicy === "reuse_bound_session") this.tasks.save({ ...task, boundSessionId: session.id });
    return session;
  }

  /** No turn tells the inbox of this. The user hears of one cause once, not at every run. */
  #failToStart(task: Task, execution: Execution, error: string): void {
    const before = this.executions.list({ taskId: task.id, pageSize: 2 }).items[1];
    this.#end(execution, { status: "startup_failed", sessionId: null, error });
    if (before?.error !== error) this.services.inbox.raise({ id: "", title: task.name }, "failed", error);
  }

  #reasonOf(error: unknown, { modelRef, modelDisplayName: model = modelRef }: Task): string {
    if (this.services.catalog.isAvailable(modelRef)) {
      const detail = error instanceof ChatRefusal ? ` ${error.message}` : "";
      return this.#say("tasks.notStarted") + detail;
    }
    return this.#say("tasks.modelUnavailable", { model });
  }

  /** What the run would have to do without. */
  #lossOf({ requestTemplate }: Task): string | undefined {
    const project = requestTemplate.data?.project;
    if (project && !hasFolder(project)) return this.#say("tasks.folderMissing", { name: project.projectName });
    const files = missingFilesOf(requestTemplate);
    if (files.length > 0) return this.#say("tasks.filesMissing", { names: files.join(", ") });
    // Earlier versions took any name. A task goes on without one that was nowhere to be found. Its session says so.
    const ownSkills = requestTemplate.requestedSkills?.filter(({ source }) => source) ?? [];
    const { missingSkills } = this.services.skills.forModel(ownSkills);
    const names = missingSkills.map(({ skillId }) => skillId).join(", ");
    return names && this.#say("tasks.skillsMissing", { names });
  }

  /** A turn that waits for the user keeps its execution running. */
  #followTurn(execution: Execution): void {
    if (execution.status !== "running") return;
    const { store, inbox } = this.services;
    const session = store.sessions.find(execution.sessionId ?? "");
    const latest = session && store.turns.latestOf(session.id);
    const turn = latest?.logicalTurnId === execution.turnId ? latest : undefined;
    if (isAtWork(turn)) return;
    const finishedAt = turn?.endedAt;
    if (session && turn && STOPS_BY_THE_APPLICATION.includes(session.interruptReason ?? "")) {
      this.#followCutOff(execution, turn, session);
      return;
    }
    if (session && turn && session.interruptReason !== "agent_restarted") {
      this.#end(execution, { ...this.#endingOf(turn), finishedAt });
      return;
    }
    const error = this.#say("tasks.agentStopped");
    this.#end(execution, { status: "failed", error, finishedAt });
    if (session) inbox.raise(session, "failed", error);
  }

  /** It runs once more when Korvane does, unless it had begun to change something. Then the user decides. */
  #followCutOff(execution: Execution, turn: Turn, session: Session): void {
    if (!this.#hasBegunToAct(turn)) {
      if (this.tasks.find(execution.taskId)?.status === "disabled" && execution.triggerSource !== "manual") {
        this.#end(execution, { status: "cancelled", finishedAt: turn.endedAt });
        return;
      }
      this.executions.save({ ...execution, status: "queued", startedAt: null, sessionId: null, turnId: null });
      return;
    }
    const summary = this.#say("tasks.cutOff");
    this.#end(execution, { status: "cancelled", summary, finishedAt: turn.endedAt });
    this.services.inbox.raise(session, "failed", summary);
  }

  /** Reading changes nothing, nor does a call that was never carried out. A sub-agent's calls are the run's, too. */
  #hasBegunToAct(turn: Turn): boolean {
    const { store, tools } = this.services;
    const turns = store.turns.logicalTurnOf(turn);
    const parts = store.messages.ofTurns(turns).flatMap((message) => message.parts);
    const begunCalls = new Set(turns.flatMap(({ id }) => store.begunCalls.ofTurn(id).map((call) => call.toolCallId)));
    const onlyReads = (toolName: string) => tools.some(({ name, writes }) => name === toolName && !writes);
    const isAct = (part: ChatMessagePart) =>
      part.type === "tool-call" && begunCalls.has(part.toolCallId) && !onlyReads(part.toolName);
    if (parts.some(isAct)) return true;
    const children = store.sessions.childrenOf(turn.sessionId);
    const ownChildren = children.filter(({ parent }) => turns.some(({ id }) => id === parent?.turnId));
    return ownChildren.some(({ id }) => store.turns.lastOf(id).some((its) => this.#hasBegunToAct(its)));
  }

  #endingOf(turn: Turn): Ending {
    if (turn.status !== "completed" && turn.status !== "failed") return { status: "cancelled", summary: null };
    const result = resultOfTurn(this.services.store, turn) || null;
    if (turn.status === "failed") return { status: "failed", error: result };
    return { status: "success", summary: result && plainStartOf(result, SUMMARY_LENGTH) };
  }

  #end(execution: Execution, ending: Ending): Execution {
    const { log, surroundings } = this.services;
    const { executionId, taskId, triggerSource } = execution;
    log.info("task execution ended", { executionId, taskId, triggerSource, status: ending.status });
    return this.executions.save({ ...execution, ...ending, finishedAt: ending.finishedAt ?? surroundings.timestamp() });
  }

  get #say(): Wording {
    return wordingFor(this.services.store.preferences.read().uiLocale);
  }
}

function requestOf(task: Task, { executionId }: Execution, sessionId: string): ChatRequestMessage {
  const { modelRef, modelDisplayName = modelRef } = task;
  const { input, references, requestedSkills, data: { project, context } = {} } = task.requestTemplate;
  const requestId = `cron_${executionId}`;
  return {
    type: "chat-request",
    requestId,
    sessionId,
    modelRef,
    modelDisplayName,
    input,
    // The person wrote or confirmed it, also what was pasted: a task has to finish alone.
    isPasted: task.isImported === true,
    references,
    requestedSkills,
    data: { project, context },
  };
}
