import {
  type ChatActiveTurn,
  type ChatSessionDetail,
  isActiveSessionStatus,
  isTerminalSessionStatus,
} from "@korvane/protocol";
import type { ChatControlState, ChatRuntimeState, TurnFinalization } from "./ChatRuntimeState.ts";
import {
  type ExecutionTimer,
  isTicking,
  restoreRunningExecution,
  restoreWaitingExecution,
  settledStatusOf,
  stopExecutionTimer,
  withWorkSince,
} from "./executionTimer.ts";
import type { RunFlags } from "./nextControlState.ts";
import { toRunError } from "./toRunError.ts";
import { type OpenWaiting, openWaiting, resolveWaiting, unresolveWaiting } from "./waitings.ts";

/** What a runtime reads of a session's detail. */
export type SessionStanding = Pick<
  ChatSessionDetail,
  "status" | "canSend" | "canStop" | "submitKind" | "title" | "updatedAt" | "todoCard" | "planReview"
> & {
  waiting: OpenWaiting | null;
  activeTurn: Pick<
    ChatActiveTurn,
    "turnId" | "startedAt" | "workingSince" | "errorMessage" | "errorType" | "errorCode" | "errorSuggestion"
  > | null;
};

/** "session-reentry": the session was opened again and its connection isn't live. */
export type SessionDetailSource = "live-revalidation" | "session-reentry";

export interface LoadedDetail {
  detail: SessionStanding;
  source: SessionDetailSource;
  /** Whether its snapshot is as new as the last event. */
  isCurrent: boolean;
}

export interface EndedSnapshot {
  detail: SessionStanding;
  atSeq: number;
  executionByTurnId: ReadonlyMap<string, ExecutionTimer>;
  finalizationsByTurnId: ReadonlyMap<string, TurnFinalization>;
}

/**
 * Once events have come, they are fresher than a detail, which may only fill in what they didn't say. Before that,
 * for a snapshot that has caught up with them, and for a waiting that the user comes back to, the detail is the truth.
 */
export function reconcileSessionDetail(
  held: ChatRuntimeState,
  { detail, source, isCurrent }: LoadedDetail,
  now: number,
): ChatRuntimeState {
  const { status, activeTurn, waiting } = detail;
  const isBeingRetried = activeTurn && held.pendingErrorCardRetry?.failedTurnId === activeTurn.turnId;
  if (status === "failed" && isBeingRetried) return held;

  const state = isCurrent ? forgetOvertaken(held, detail, now) : held;
  const liveStatus = !isCurrent && state.control.lastSeq > 0 ? state.control.sessionStatus : null;
  const unanswered = waiting && !state.resolvedWaitingIds.has(waiting.waitingId) ? waiting : null;
  const reenters =
    status === "waiting" && (source === "session-reentry" || (liveStatus === "in_progress" && unanswered !== null));
  const eventsHold = !reenters && liveStatus !== null && liveStatus !== "pending" && liveStatus !== "waiting";
  const control = eventsHold ? fillInControl(state.control, detail) : takeOverControl(state.control, detail);
  const detailTurnId = activeTurn?.turnId ?? null;
  const liveTurnId = liveStatus && !reenters ? state.activeTurnId : null;
  const next: ChatRuntimeState = {
    ...state,
    ...(!state.hasLiveTodoCard && { todoCard: detail.todoCard ?? null, todoCardTurnId: detailTurnId }),
    control,
    modelRetry: isTerminalSessionStatus(status) ? null : state.modelRetry,
    activeTurnId: isActiveSessionStatus(control.sessionStatus) ? (liveTurnId ?? detailTurnId) : null,
    planReview: isCurrent && detail.planReview !== undefined ? detail.planReview : state.planReview,
  };

  if (status === "waiting" && !eventsHold) {
    const opened = unanswered ? openWaiting(next, unanswered, activeTurn?.turnId) : next;
    return reenters || unanswered || !waiting ? withPausedTimer(opened, detail, now) : opened;
  }
  if (status === "in_progress") return withRunningTimer(next, detail, now);
  // A detail from before the retry would bring the card back, below a turn that is under way again.
  const tellsOfLastTurn = liveStatus === null || liveStatus === "failed";
  return status === "failed" && tellsOfLastTurn ? withErrorCard(next, detail) : next;
}

/** Ends the turn from a snapshot when its last events were missed. The same state if the snapshot hasn't its end. */
export function recoverEndedTurn(state: ChatRuntimeState, snapshot: EndedSnapshot, now: number): ChatRuntimeState {
  const { detail, atSeq, executionByTurnId, finalizationsByTurnId } = snapshot;
  const turnId = state.activeTurnId ?? state.execution.turnId;
  if (!turnId || !finalizationsByTurnId.has(turnId)) return state;
  return {
    ...closeStaleWaiting(state),
    activeTurnId: null,
    control: { ...state.control, ...flagsOf(detail), lastSeq: atSeq },
    execution:
      executionByTurnId.get(turnId) ??
      stopExecutionTimer(state.execution, detail.updatedAt, settledStatusOf(detail.status), now),
    finalizationsByTurnId: new Map([...state.finalizationsByTurnId, ...finalizationsByTurnId]),
  };
}

/** Drops what this window believes and the agent doesn't: it has missed some events, or its answer never arrived. */
function forgetOvertaken(state: ChatRuntimeState, detail: SessionStanding, now: number): ChatRuntimeState {
  const { status, waiting, updatedAt } = detail;
  const hasMissedEnd = isTerminalSessionStatus(status) && state.execution.status === "running";
  return {
    ...(waiting ? unresolveWaiting(state, waiting.waitingId) : closeStaleWaiting(state)),
    ...(status !== "failed" && state.failedTurnId !== null && { runError: null, failedTurnId: null }),
    ...(hasMissedEnd && { execution: stopExecutionTimer(state.execution, updatedAt, settledStatusOf(status), now) }),
  };
}

/** It was answered or stopped elsewhere; left open, its cards would go on covering the composer. */
function closeStaleWaiting(state: ChatRuntimeState): ChatRuntimeState {
  return state.waitingId ? resolveWaiting(state, state.waitingId) : state;
}

function flagsOf({ status, canSend, canStop, submitKind }: SessionStanding): RunFlags {
  return { sessionStatus: status, canSend, canStop, submitKind };
}

function takeOverControl(control: ChatControlState, detail: SessionStanding): ChatControlState {
  return { ...control, ...flagsOf(detail), sessionTitle: detail.title, sessionTitleUpdatedAt: detail.updatedAt };
}

function fillInControl(control: ChatControlState, { title, updatedAt, canStop }: SessionStanding): ChatControlState {
  const { sessionTitle, sessionTitleUpdatedAt } = control;
  const isTitleOlder = sessionTitleUpdatedAt !== null && Date.parse(sessionTitleUpdatedAt) < Date.parse(updatedAt);
  return {
    ...control,
    ...(title && (!sessionTitle || isTitleOlder) && { sessionTitle: title, sessionTitleUpdatedAt: updatedAt }),
    canStop: control.canStop || (control.sessionStatus === "in_progress" && canStop),
  };
}

function withPausedTimer(state: ChatRuntimeState, { activeTurn }: SessionStanding, now: number): ChatRuntimeState {
  if (!activeTurn) return state;
  return {
    ...state,
    execution: restoreWaitingExecution(state.execution, activeTurn.turnId, activeTurn.startedAt, now),
  };
}

function withRunningTimer(state: ChatRuntimeState, { activeTurn }: SessionStanding, now: number): ChatRuntimeState {
  if (!activeTurn || state.activeTurnId !== activeTurn.turnId) return state;
  const { turnId, startedAt, workingSince } = activeTurn;
  const isWatched = isTicking(state.execution) && state.execution.turnId === turnId;
  const execution = isWatched ? state.execution : restoreRunningExecution(state.execution, turnId, startedAt, now);
  return { ...state, execution: workingSince ? withWorkSince(execution, workingSince, now) : execution };
}

function withErrorCard(state: ChatRuntimeState, { activeTurn }: SessionStanding): ChatRuntimeState {
  if (!activeTurn) return state;
  const { turnId, errorMessage, errorType, errorCode, errorSuggestion: suggestion } = activeTurn;
  const message = errorMessage ?? errorType ?? errorCode ?? "Unknown error";
  const runError = toRunError({ message, retryable: true, errorType, errorCode, suggestion });
  return { ...state, runError: { ...runError, scope: "agent" }, failedTurnId: turnId, pendingErrorCardRetry: null };
}
