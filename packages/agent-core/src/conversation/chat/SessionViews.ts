/*
 * Builds the session, turn and replay records sent to the pages from the company store, keeping
 * nothing between calls. The class methods look things up in the store and the model catalog,
 * while the functions below them work only on the turn, message or executions they are given. A
 * session's summary and its detail start from one shared base, so both describe the session and
 * its model alike. A replay gathers one turn's messages and derives its steps and tool calls from
 * their parts, whereas the executions view spans the whole logical turn.
 */
import type {
  ActionOutcomeSummary,
  ChatActiveTurn,
  ChatContextStrip,
  ChatMessage,
  ChatSessionDetail,
  ChatSessionSummary,
  ChatTurnReplay,
  SnapshotTurn,
  SubAgentSession,
  TurnActionExecutions,
  TurnToolCall,
} from "@korvane/protocol";
import type { ModelCatalog } from "../../ground/model/ModelCatalog.ts";
import type { ActionExecution } from "../../ground/store/ActionExecution.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import type { Session } from "../../ground/store/Session.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { standingOf } from "./standingOf.ts";

/** Turns what is stored into the records that the pages read. */
export class SessionViews {
  constructor(
    private readonly store: CompanyStore,
    private readonly catalog: ModelCatalog,
  ) {}

  summary(session: Session): ChatSessionSummary {
    // A closed plan review stays on the session, so its mere presence says nothing: only a pending
    // interaction still awaits a decision.
    return {
      ...this.#listed(session),
      latestTurnStatus: this.store.turns.latestOf(session.id)?.status ?? null,
      projectId: session.project?.projectId ?? null,
      projectName: session.project?.projectName ?? null,
      awaitsPlanDecision: session.planReview?.interaction.state === "pending",
    };
  }

  detail(session: Session): ChatSessionDetail {
    const { authorizationPreference, interruptReason, storeId, url, project, pageRefs, parent } = session;
    // Only the latest turn feeds `waiting` and `activeTurn`; both are null for a session without
    // turns. A failed turn still counts as active, which is how its error fields reach the page,
    // while a completed or interrupted one gives null.
    const turn = this.store.turns.latestOf(session.id);
    const agentName = this.store.agents.find(session.agentId)?.name ?? "Korvane";
    const artifacts = this.store.artifacts.tallyOf(session.id);
    const inputFiles = this.store.inputFiles.tallyOf(session.id);
    // Both spreads set `readonly`, each from the same test of `parent`, so their order doesn't
    // matter.
    return {
      ...this.#listed(session),
      ...standingOf(session),
      authorizationPreference,
      readonlyReason: parent ? "SUB_AGENT_SESSION" : null,
      interruptReason,
      storeId,
      url,
      project,
      pageRefs,
      waiting: turn?.waiting ?? null,
      activeTurn: turn && ["running", "waiting", "failed"].includes(turn.status) ? activeTurnOf(turn) : null,
      planReview: session.planReview,
      taskStepCard: null,
      todoCard: session.todoCard,
      contextStripSummary: {
        artifactCount: artifacts.count,
        inputFileCount: inputFiles.count,
        generatingArtifactCount: 0,
        latestArtifactId: artifacts.latestId,
        latestInputFileId: inputFiles.latestId,
      },
      createdAt: session.createdAt,
      agent: { id: session.agentId, name: agentName, type: parent ? "subagent" : "primary" },
      channel: session.channel,
      parentSessionId: parent?.sessionId ?? null,
    };
  }

  /** The child sessions that the given turns started. */
  children(sessionId: string, turnIds: Set<string>): SubAgentSession[] {
    // The empty array drops a child whose starting turn isn't among those given. `toolCallId` ties
    // each remaining child to the call in the parent's messages that started it.
    return this.store.sessions.childrenOf(sessionId).flatMap(({ id, parent, title, status }) => {
      if (!parent || !turnIds.has(parent.turnId)) return [];
      const messages = this.store.messages.ofSession(id);
      return { sessionId: id, toolCallId: parent.toolCallId, title, status, messages };
    });
  }

  contextStrip(sessionId: string): ChatContextStrip {
    const artifacts = this.store.artifacts.ofSession(sessionId);
    const inputFiles = this.store.inputFiles.ofSession(sessionId);
    // Counted from the very lists that are sent, so the numbers match them; the detail takes its
    // counts from `tallyOf` instead.
    const counts = { artifactCount: artifacts.length, inputFileCount: inputFiles.length, generatingArtifactCount: 0 };
    return { sessionId, artifacts, inputFiles, counts };
  }

  replay(turn: Turn): ChatTurnReplay {
    const { id, sessionId, mode, requestKind, status, startedAt, endedAt, waiting, error } = turn;
    // Only this turn's messages, not those of other turns in its logical turn. Steps include calls
    // that are still running, and `toolCalls` leaves them out.
    const messages = this.store.messages.ofTurns([turn]);
    return {
      sessionId,
      turnId: id,
      mode,
      requestKind,
      status,
      startedAt,
      endedAt,
      finalAssistantMessageId: turn.finalAssistantMessageId,
      waiting,
      messages,
      steps: messages.flatMap(stepsOf),
      toolCalls: messages.flatMap(endedCallsOf),
      stateTransitions: this.store.turns.transitionsOf(id),
      errorInfo: error && { code: error.code, message: error.message, retryable: error.retryable },
      model: this.catalog.describe(turn.modelRef),
    };
  }

  executions(turn: Turn): TurnActionExecutions {
    // A question answered in a new turn keeps its `logicalTurnId`, so what was executed before and
    // after the answer is listed together, under the id of the turn asked for.
    const executions = this.store.turns.logicalTurnOf(turn).flatMap(({ id }) => this.store.executions.ofTurn(id));
    // A target without a status of its own takes that of its execution: under a "completed"
    // execution, targets with null and "failed" come out as "completed" and "failed".
    const data = executions.map(({ targets, ...execution }) => {
      const { executionId, executionStatus } = execution;
      return {
        ...execution,
        contentList: targets.map((target) => ({
          ...target,
          executionId,
          executionStatus: target.executionStatus ?? executionStatus,
        })),
      };
    });
    // The summary counts executions, not targets: one execution with three targets adds one.
    return { sessionId: turn.sessionId, turnId: turn.id, summary: outcomesOf(executions), data };
  }

  #listed({ id, title, titleSource, status, parent, archived, modelRef, updatedAt }: Session) {
    const model = modelRef === null ? null : this.catalog.describe(modelRef);
    return { sessionId: id, title, titleSource, status, readonly: parent !== null, archived, model, updatedAt };
  }
}

export function snapshotTurnOf(turn: Turn): SnapshotTurn {
  const { id, logicalTurnId, mode, status, startedAt, endedAt, finalAssistantMessageId } = turn;
  // A running turn gets no duration, since `workedMs` leaves out the run in progress, as the sum
  // in `activeTurnOf` shows.
  return {
    turnId: id,
    logicalTurnId,
    mode,
    status,
    startedAt,
    endedAt,
    finalAssistantMessageId,
    durationMs: status === "running" ? null : turn.workedMs,
    actionResultsQueryEnabled: turn.hasExecutions,
  };
}

function activeTurnOf({
  id,
  logicalTurnId,
  status,
  requestKind,
  waiting,
  startedAt,
  runStartedAt,
  workedMs,
  endedAt,
  error,
}: Turn): ChatActiveTurn {
  // Moves the run's start back by the work done in earlier runs, so a clock counting from here
  // shows the total without the waits. A run started at 10:05:00 with a `workedMs` of 120000 gives
  // 10:03:00. It is a function because only a running turn needs the value.
  const workingSince = () => new Date(Date.parse(runStartedAt) - workedMs).toISOString();
  return {
    turnId: id,
    logicalTurnId,
    status,
    requestKind,
    waitingKind: waiting?.waitingKind ?? null,
    startedAt,
    ...(status === "running" && { workingSince: workingSince() }),
    endedAt,
    errorMessage: error?.message ?? null,
    errorType: error?.type ?? null,
    errorCode: error?.code ?? null,
    errorSuggestion: error?.suggestion ?? null,
  };
}

function stepsOf({ parts }: ChatMessage): ChatTurnReplay["steps"] {
  // Steps have no cancelled state, so a cancelled call shows as failed here; `endedCallsOf` keeps
  // the two apart.
  const statuses = { running: "running", succeeded: "completed", failed: "failed", cancelled: "failed" } as const;
  return parts.flatMap((part) => {
    if (part.type !== "tool-call") return [];
    // A part without a status counts as running here, and `endedCallsOf` skips it for the same
    // reason.
    const { toolCallId, toolName, status = "running", startedAt = null, endedAt = null } = part;
    return { stepId: toolCallId, title: toolName, status: statuses[status], startedAt, endedAt };
  });
}

function endedCallsOf({ parts, createdAt }: ChatMessage): TurnToolCall[] {
  return parts.flatMap((part, index) => {
    if (part.type !== "tool-call" || !part.status || part.status === "running") return [];
    // A call without a start time takes its message's creation time, where a step would show null.
    const { toolCallId, toolName, input, startedAt = createdAt, endedAt = null, durationMs } = part;
    // The result is looked for only in the part right after its call, and ids aren't compared, so
    // whatever builds the parts has to keep the two adjacent. With any other part there, `output`
    // is undefined.
    const result = parts[index + 1];
    const output = result?.type === "tool-result" ? result.output : undefined;
    const status = part.status === "succeeded" ? "completed" : part.status;
    return { toolCallId, toolName, input, output, status, startedAt, endedAt, durationMs };
  });
}

function outcomesOf(executions: ActionExecution[]): ActionOutcomeSummary {
  // Null is a status of its own here: it marks an execution that wasn't carried out.
  const count = (status: ActionExecution["executionStatus"]) =>
    executions.filter(({ executionStatus }) => executionStatus === status).length;
  return {
    totalCount: executions.length,
    fullySucceededCount: count("completed"),
    fullyFailedCount: count("failed"),
    partiallySucceededCount: count("partial_completed"),
    processingCount: count("processing"),
    notExecutedCount: count(null),
    stoppedCount: count("stopped"),
    unknownCount: 0,
  };
}
