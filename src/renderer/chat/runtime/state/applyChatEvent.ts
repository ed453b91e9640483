import {
  type AgentStateSnapshot,
  type ChatRunEvent,
  check,
  isStreamControlEvent,
  type StateDeltaOperation,
  type StreamControlEvent,
  TodoCard,
} from "@korvane/protocol";
import { applyCustomEvent } from "./applyCustomEvent.ts";
import type { ChatRunError, ChatRuntimeState, StreamConnectionStatus } from "./ChatRuntimeState.ts";
import { withEntry, withId } from "./copyOnWrite.ts";
import { type EventEnvelope, eventTimeOf, isRunEnd, presentationTurnOf } from "./EventEnvelope.ts";
import { adoptExecutionTurn, isTicking, resumeExecutionTimer, startExecutionTimer } from "./executionTimer.ts";
import { finalizeTurn } from "./finalizeTurn.ts";
import { nextControlState } from "./nextControlState.ts";
import { endReasoningStep, startReasoningStep } from "./reasoningSteps.ts";
import { toRunError } from "./toRunError.ts";
import {
  applyWaitingRequest,
  isStaleApprovalRequest,
  noOpenWaiting,
  noteWaitingToolCall,
  resolveWaiting,
} from "./waitings.ts";

/** Folds one envelope into the state. An event that is ignored as a whole gives back the very same record. */
export function applyChatEvent(state: ChatRuntimeState, envelope: EventEnvelope, now: number): ChatRuntimeState {
  const { event } = envelope;
  // These stand outside the numbering and say nothing of the run.
  if (isStreamControlEvent(event)) return { ...state, stream: nextStreamStatus(state.stream, event) };
  if (isOutdated(state, envelope)) return state;
  return applyOwnEffect(noteArrival(state, envelope), envelope, now);
}

function nextStreamStatus(held: StreamConnectionStatus, event: StreamControlEvent): StreamConnectionStatus {
  switch (event.type) {
    case "STREAM_DISCONNECTED":
      return { status: "disconnected", streamEpoch: event.streamEpoch, resumeAfterSeq: event.resumeAfterSeq };
    case "STREAM_RESUMED":
      return { status: "resumed", streamEpoch: event.streamEpoch, resumeAfterSeq: event.baselineSeq };
    case "STREAM_FAILED":
      return { ...held, status: "failed" };
  }
}

function isOutdated(state: ChatRuntimeState, { event, turnId }: EventEnvelope): boolean {
  if (!turnId) return false;
  if (isRunEnd(event)) return state.pendingErrorCardRetry?.failedTurnId === turnId;
  if (event.type === "TURN_FINALIZED") return (state.execution.turnId ?? turnId) !== turnId;
  return event.type === "WAITING_REQUESTED" && isStaleApprovalRequest(state, turnId, event);
}

/** What every event does. Streamed text does no more, so this copies the state only once. */
function noteArrival(state: ChatRuntimeState, envelope: EventEnvelope): ChatRuntimeState {
  const { event, mode, turnId, logicalTurnId } = envelope;
  const { planTurnIds, modelRetry } = state;
  const presentationTurnId = presentationTurnOf(envelope);
  return {
    ...state,
    control: nextControlState(state.control, envelope),
    hasReceivedAgUiEvent: true,
    planTurnIds: mode === "plan" && turnId ? withId(withId(planTurnIds, turnId), logicalTurnId) : planTurnIds,
    modelRetry: modelRetry?.turnId === presentationTurnId && isModelOutput(event) ? null : modelRetry,
  };
}

function isModelOutput(event: ChatRunEvent): boolean {
  if (event.type === "TEXT_MESSAGE_CONTENT" || event.type === "REASONING_MESSAGE_CONTENT") return Boolean(event.delta);
  return event.type === "TOOL_CALL_START";
}

function applyOwnEffect(state: ChatRuntimeState, envelope: EventEnvelope, now: number): ChatRuntimeState {
  const { event } = envelope;
  switch (event.type) {
    case "RUN_STARTED":
      return startRun(state, envelope, now);
    case "REASONING_MESSAGE_START":
      return startReasoningStep(state, event.messageId, eventTimeOf(envelope), now);
    case "REASONING_MESSAGE_CONTENT":
      if (state.reasoningByStepId.has(event.messageId)) return state;
      return startReasoningStep(state, event.messageId, eventTimeOf(envelope), now);
    case "REASONING_MESSAGE_END":
      return endReasoningStep(state, event.messageId, eventTimeOf(envelope), now);
    case "TOOL_CALL_END": {
      const status = event.status === "succeeded" ? "completed" : event.status;
      return { ...state, toolStatusesByCallId: withEntry(state.toolStatusesByCallId, event.toolCallId, status) };
    }
    case "CONTEXT_COMPACTION_STARTED":
      return { ...state, contextCompaction: { attemptId: event.attemptId, startedAt: event.startedAt } };
    case "CONTEXT_COMPACTION_FINISHED":
      return state.contextCompaction?.attemptId === event.attemptId ? { ...state, contextCompaction: null } : state;
    case "STATE_SNAPSHOT":
      return applyAgentState(state, envelope, event.snapshot, now);
    case "STATE_DELTA":
      return event.delta.reduce((patched, operation) => applyStateOperation(patched, envelope, operation), state);
    case "RUN_ERROR":
      return endRun(state, toRunError(event), envelope.turnId ?? null);
    case "RUN_FINISHED":
    case "RUN_CANCELLED":
      return endRun(state, null, null);
    case "TURN_FINALIZED":
      return finalizeTurn(state, event, now);
    case "WAITING_REQUESTED":
      return applyWaitingRequest(state, envelope, event, now);
    case "WAITING_RESOLVED":
      return noteWaitingToolCall(resolveWaiting(state, event.waitingId), event);
    case "CUSTOM":
      return applyCustomEvent(state, envelope, event);
    default:
      // What goes into the messages, and types that a newer agent has added.
      return state;
  }
}

function startRun(state: ChatRuntimeState, envelope: EventEnvelope, now: number): ChatRuntimeState {
  const turnId = envelope.turnId ?? state.activeTurnId;
  const startedAt = eventTimeOf(envelope);
  const timer = state.execution;
  let execution = startExecutionTimer(turnId, startedAt, now);
  // A claim has started the timer before the turn had an id.
  if (isTicking(timer) && !timer.turnId) execution = adoptExecutionTurn(timer, turnId, startedAt);
  else if (turnId && timer.turnId === turnId) execution = resumeExecutionTimer(timer, turnId, startedAt, now);
  return {
    ...state,
    modelRetry: state.modelRetry?.turnId === (envelope.logicalTurnId ?? turnId) ? state.modelRetry : null,
    runError: null,
    failedTurnId: null,
    activeTurnId: turnId,
    execution,
    stream: { ...state.stream, status: "connected" },
  };
}

/** The active turn and its timer stay until TURN_FINALIZED. */
function endRun(state: ChatRuntimeState, runError: ChatRunError | null, failedTurnId: string | null): ChatRuntimeState {
  return { ...state, ...noOpenWaiting, modelRetry: null, pendingErrorCardRetry: null, runError, failedTurnId };
}

function applyAgentState(
  state: ChatRuntimeState,
  envelope: EventEnvelope,
  { status, phase, todoCard }: AgentStateSnapshot,
  now: number,
): ChatRuntimeState {
  const missedStart = status === "running" && state.execution.status === "pending";
  return {
    ...(todoCard === undefined ? state : withTodoCard(state, envelope, todoCard)),
    agentPhase: phase ?? null,
    execution: missedStart ? startExecutionTimer(envelope.turnId ?? state.activeTurnId, null, now) : state.execution,
  };
}

function applyStateOperation(state: ChatRuntimeState, envelope: EventEnvelope, operation: StateDeltaOperation) {
  if (operation.op !== "replace" || operation.path !== "/todoCard") return state;
  if (operation.value === null) return withTodoCard(state, envelope, null);
  const card = check(TodoCard, operation.value);
  return card.ok ? withTodoCard(state, envelope, card.value) : state;
}

function withTodoCard(state: ChatRuntimeState, { turnId }: EventEnvelope, todoCard: TodoCard | null): ChatRuntimeState {
  const todoCardTurnId = turnId ?? state.activeTurnId ?? state.todoCardTurnId;
  return { ...state, todoCard, hasLiveTodoCard: true, todoCardTurnId };
}
