import type { ChatRunEventOf, WaitingAnswer, WaitingRequest } from "@korvane/protocol";
import { type ChatRuntimeState, initialChatRuntimeState } from "./ChatRuntimeState.ts";
import { withEntry, withId, withoutEntry, withoutId } from "./copyOnWrite.ts";
import { type EventEnvelope, eventTimeOf } from "./EventEnvelope.ts";
import { adoptExecutionTurn, pauseExecutionTimer, startExecutionTimer } from "./executionTimer.ts";

export type OpenWaiting = Pick<WaitingRequest, "waitingId" | "version" | "cards">;
type WaitingRequested = ChatRunEventOf<"WAITING_REQUESTED">;

export const noOpenWaiting = {
  waitingId: null,
  waitingVersion: null,
  waitingCards: initialChatRuntimeState.waitingCards,
};

export function openWaiting(
  state: ChatRuntimeState,
  { waitingId, version, cards }: OpenWaiting,
  turnId: string | undefined,
): ChatRuntimeState {
  const turnIds = withId(state.waitingTurnIdsById.get(waitingId) ?? new Set(), turnId);
  return {
    ...state,
    waitingId,
    waitingVersion: version ?? 1,
    waitingCards: cards,
    resolvedWaitingCardsById: withEntry(state.resolvedWaitingCardsById, waitingId, cards),
    waitingTurnIdsById: turnId ? withEntry(state.waitingTurnIdsById, waitingId, turnIds) : state.waitingTurnIdsById,
  };
}

/** Another waiting that is open stays open. */
export function resolveWaiting(
  state: ChatRuntimeState,
  waitingId: string,
  answers?: readonly WaitingAnswer[],
): ChatRuntimeState {
  return {
    ...state,
    ...(state.waitingId === waitingId && noOpenWaiting),
    ...(answers && { resolvedWaitingAnswersById: withEntry(state.resolvedWaitingAnswersById, waitingId, answers) }),
    resolvedWaitingIds: withId(state.resolvedWaitingIds, waitingId),
    resolvedWaitingToolCallIds: withId(state.resolvedWaitingToolCallIds, state.waitingToolCallIdsById.get(waitingId)),
  };
}

/** Takes back an answer that the agent hasn't got. */
export function unresolveWaiting(state: ChatRuntimeState, waitingId: string): ChatRuntimeState {
  const toolCallId = state.waitingToolCallIdsById.get(waitingId);
  return {
    ...state,
    resolvedWaitingIds: withoutId(state.resolvedWaitingIds, waitingId),
    resolvedWaitingToolCallIds: withoutId(state.resolvedWaitingToolCallIds, toolCallId),
    resolvedWaitingAnswersById: withoutEntry(state.resolvedWaitingAnswersById, waitingId),
  };
}

export function noteWaitingToolCall(
  state: ChatRuntimeState,
  { waitingId, toolCallId }: { waitingId: string; toolCallId?: string },
): ChatRuntimeState {
  if (!toolCallId) return state;
  return { ...state, waitingToolCallIdsById: withEntry(state.waitingToolCallIdsById, waitingId, toolCallId) };
}

/** Approval cards that this turn has asked for before, and that have been answered or left behind since. */
export function isStaleApprovalRequest(
  state: ChatRuntimeState,
  turnId: string | undefined,
  event: WaitingRequested,
): boolean {
  if (approvalRound(state, turnId, event) !== "repeated") return false;
  return state.resolvedWaitingIds.has(event.waitingId) || turnId !== state.activeTurnId;
}

export function applyWaitingRequest(
  state: ChatRuntimeState,
  envelope: EventEnvelope,
  event: WaitingRequested,
  now: number,
): ChatRuntimeState {
  const { waitingId, toolCallId } = event;
  // Another turn may ask for approval under an id that was answered before: that is a new question.
  const asksAnew = approvalRound(state, envelope.turnId, event) === "first";
  const isResolved = toolCallId
    ? state.resolvedWaitingToolCallIds.has(toolCallId)
    : state.resolvedWaitingIds.has(waitingId);
  if (isResolved && !asksAnew) return state;

  const turnId = envelope.turnId ?? state.activeTurnId ?? state.execution.turnId;
  let timer = state.execution;
  if (timer.status === "pending") timer = startExecutionTimer(turnId, eventTimeOf(envelope), now);
  else if (!timer.turnId && turnId) timer = adoptExecutionTurn(timer, turnId, eventTimeOf(envelope));
  return {
    ...noteWaitingToolCall(openWaiting(state, event, envelope.turnId), event),
    ...(asksAnew && {
      resolvedWaitingToolCallIds: withoutId(state.resolvedWaitingToolCallIds, toolCallId),
      resolvedWaitingAnswersById: withoutEntry(state.resolvedWaitingAnswersById, waitingId),
    }),
    resolvedWaitingIds: withoutId(state.resolvedWaitingIds, waitingId),
    activeTurnId: turnId,
    execution: { ...pauseExecutionTimer(timer, now), expanded: true },
  };
}

/** Null for a waiting that holds anything but approvals, or that names no turn. */
function approvalRound(state: ChatRuntimeState, turnId: string | undefined, { waitingId, cards }: WaitingRequested) {
  if (!turnId || cards.length === 0 || cards.some(({ kind }) => kind !== "approval")) return null;
  return state.waitingTurnIdsById.get(waitingId)?.has(turnId) ? "repeated" : "first";
}
