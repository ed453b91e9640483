/*
 * Gathers what a conversation is drawn from into one flat object. The runtime's state is read
 * through useStoreOnceAFrame and passed to the hooks for the thread and the side data, which join
 * it with the snapshot records in the context. Sending goes through useChatSendController, whose
 * retry is wrapped here to choose the turn. The session's detail and the error to show are worked
 * out by the helpers below.
 */
import type { PageRef } from "@korvane/protocol";
import { useCallback, useMemo, useState } from "react";
import type { ChatTelemetry } from "../../chatTelemetry.ts";
import type { ChatRuntimeSnapshot } from "../registry/ChatRuntimeHandle.ts";
import type { ChatRunError, ChatRuntimeState } from "../state/ChatRuntimeState.ts";
import type { ChatTransport } from "../transport/ChatTransport.ts";
import type { SessionDetail } from "../transport/normalizeSessionDetail.ts";
import { useStoreOnceAFrame } from "../useStoreOnceAFrame.ts";
import type { Chat } from "./ChatClientProvider.tsx";
import type { SelectedModel } from "./ChatSendController.ts";
import type { ChatSessionContext } from "./useChatConnection.ts";
import { useChatSendController } from "./useChatSendController.ts";
import { useSessionSideData } from "./useSessionSideData.ts";
import { useThreadRecords } from "./useThreadRecords.ts";
import { useVisibleTaskSteps } from "./useVisibleTaskSteps.ts";

export type ChatSessionView = ReturnType<typeof useChatSessionView>;

/**
 * One shared array, since a new one for each detail without page refs would look like a change to
 * whoever compares by identity.
 */
const NO_PAGE_REFS: PageRef[] = [];

/** All that a conversation is drawn from, and what it can do. A field keeps its identity until its content changes. */
export function useChatSessionView(
  transport: ChatTransport,
  chat: Chat,
  context: ChatSessionContext,
  model: SelectedModel,
  telemetry?: ChatTelemetry,
) {
  const { runtime, sessionDetail } = context;
  const now = useStoreOnceAFrame(runtime.subscribe, runtime.getSnapshot);
  const { sessionId, state } = now;
  // The session id is the runtime's, because a new chat has none to be given from outside.
  const controller = useChatSendController({ transport, chat, context, model, telemetry, sessionId });

  const { retry: retryTurn } = controller;
  const retry = useCallback(
    (turnId?: string | null) => {
      // Read when retry is called, so that the callback keeps its identity while errors come and
      // go.
      const { runError, failedTurnId } = runtime.getSnapshot().state;
      const isRefused = context.pendingRequestRef.current?.refusal !== undefined;
      // With a run error and no refusal, retry("t1") passes "t1", and retry() passes the failed
      // turn's id. A refused message has no failed turn of its own, so null is passed then, even
      // if the caller named a turn; the same goes when there is no run error.
      retryTurn(runError && !isRefused ? (typeof turnId === "string" ? turnId : failedTurnId) : null);
    },
    [runtime, context.pendingRequestRef, retryTurn],
  );

  // The order of the spreads counts: retry has to follow the controller's fields, or the
  // controller's own retry would replace the wrapped one.
  return {
    ...fieldsOfRuntime(now),
    ...useMemo(() => fieldsOfDetail(sessionDetail), [sessionDetail]),
    ...useThreadRecords(chat, context, now),
    ...useSessionSideData(transport, context, now, chat.sessionGenerating),
    ...controller,
    retry,
    runError: useRunError(context, state),
    isStreaming: chat.sessionGenerating,
    executionByTurnId: context.snapshotExecutionByTurnId,
    modelSwitchByMessageId: context.snapshotModelSwitchByMessageId,
    taskSteps: useVisibleTaskSteps(state),
  };
}

/**
 * A message that was refused because another run was in its way has failed, although the session hasn't. One that was
 * refused in an earlier visit is back in the composer, and nothing in the thread has failed.
 */
function useRunError(
  { pendingRequestRef }: ChatSessionContext,
  { runError, failedTurnId }: ChatRuntimeState,
): ChatRunError | null {
  // Taken at the first render only, and only if no turn has failed. It is compared by identity, so
  // a later error shows even if its text is the same, while an error that belongs to a failed turn
  // is never held back.
  const [ofEarlierVisit] = useState(failedTurnId ? null : runError);
  const ofRuntime = runError === ofEarlierVisit ? null : runError;
  const { refusal, payload } = pendingRequestRef.current ?? {};
  // A refusal counts only if the request carried a message, which its client message id tells. It
  // then goes before the runtime's error.
  const ofMessage = payload?.clientMessageId ? refusal : undefined;
  return useMemo(
    () =>
      ofMessage ? { message: ofMessage.message, retryable: ofMessage.retryable, errorCode: ofMessage.code } : ofRuntime,
    [ofMessage, ofRuntime],
  );
}

function fieldsOfRuntime({ sessionId, activeRequestId, cancelRequestedRequestId, state }: ChatRuntimeSnapshot) {
  // Once a cancel has been requested, canStop is false whatever the control state says, so the
  // same run isn't offered for stopping twice.
  const { sessionStatus, sessionTitle, canSend, canStop, submitKind } = state.control;
  return {
    resolvedSessionId: sessionId,
    sessionStatus,
    sessionTitle,
    canSend,
    canStop: canStop && cancelRequestedRequestId === null,
    submitKind,
    isRequestPending: activeRequestId !== null,
    activeTurnId: state.activeTurnId,
    agentPhase: state.agentPhase,
    failedTurnId: state.failedTurnId,
    execution: state.execution,
    completedThinkingStepIds: state.completedThinkingStepIds,
    reasoningByStepId: state.reasoningByStepId,
    stream: state.stream,
    contextCompaction: state.contextCompaction,
    modelRetry: state.modelRetry,
    hasReceivedAgUiEvent: state.hasReceivedAgUiEvent,
    waitingId: state.waitingId,
    waitingVersion: state.waitingVersion,
    waitingCards: state.waitingCards,
    localWaitingAnswersById: state.resolvedWaitingAnswersById,
    localWaitingCardsById: state.resolvedWaitingCardsById,
    waitingToolCallIdsById: state.waitingToolCallIdsById,
    planReview: state.planReview,
    actionApprovalsByPartId: state.actionApprovalsByPartId,
  };
}

function fieldsOfDetail(detail: SessionDetail | null) {
  // Being archived implies being readonly: archived true with readonly false gives readonly true.
  // Without a detail both are false and the other fields are null or empty.
  const { project, archived = false, readonly = false } = detail ?? {};
  return {
    // A project is bound with its path as its id.
    sessionProject: project ? { path: project.projectId, name: project.projectName } : null,
    sessionPageRefs: detail?.pageRefs ?? NO_PAGE_REFS,
    archived,
    readonly: readonly || archived,
    readonlyReason: detail?.readonlyReason ?? null,
    agent: detail?.agent ?? null,
    channel: detail?.channel ?? null,
    parentSessionId: detail?.parentSessionId ?? null,
  };
}
