/*
 * Joins what the snapshot has stored with what the chat client and the runtime have seen live.
 * Each record has its own memo and its own rule for when both sides know the same id. Messages are
 * merged last, with the pending request's message added if neither side holds it, and then given
 * the runtime's tool statuses.
 */
import { isTerminalSessionStatus } from "@korvane/protocol";
import { useMemo } from "react";
import { applyToolStatuses, mergeSnapshotAndLiveMessages } from "../messages/mergeSnapshotAndLiveMessages.ts";
import type { UiMessage } from "../messages/UiMessage.ts";
import type { ChatRuntimeSnapshot } from "../registry/ChatRuntimeHandle.ts";
import type { ChatSendPayload } from "../requests/ChatSendPayload.ts";
import type { ChatRuntimeState, LiveArtifact, SubAgentStatus } from "../state/ChatRuntimeState.ts";
import { withId } from "../state/copyOnWrite.ts";
import { mergeArtifacts } from "../state/finalizeTurn.ts";
import { isOwnRequest } from "./applySnapshotToRuntime.ts";
import type { Chat } from "./ChatClientProvider.tsx";
import type { ChatSessionContext } from "./useChatConnection.ts";

/** The messages and the records of their turns, joined from the snapshot, the chat client and the runtime. */
export function useThreadRecords(chat: Chat, context: ChatSessionContext, runtime: ChatRuntimeSnapshot) {
  const { snapshotFinalizationsByTurnId, snapshotArtifactsMap, snapshotPlanTurnIds, snapshotSubAgentStatuses } =
    context;
  const { state } = runtime;
  // The outbox changes in place, so this reads whatever request is pending at the time of the
  // render.
  const pending = context.pendingRequestRef.current;

  // Later entries win in a Map, so for a turn that both have finalized the runtime's record is the
  // one kept.
  const finalizationsByTurnId: ChatRuntimeState["finalizationsByTurnId"] = useMemo(
    () => new Map([...snapshotFinalizationsByTurnId, ...state.finalizationsByTurnId]),
    [snapshotFinalizationsByTurnId, state.finalizationsByTurnId],
  );
  const artifactsMap = useMemo(
    () => joinArtifacts(snapshotArtifactsMap, state.liveArtifactsMap),
    [snapshotArtifactsMap, state.liveArtifactsMap],
  );
  const subAgentStatuses = useMemo(
    () => joinSubAgents(snapshotSubAgentStatuses, state.subAgentStatuses),
    [snapshotSubAgentStatuses, state.subAgentStatuses],
  );
  // A turn that this conversation has asked to plan counts as a plan turn as soon as it is active,
  // without waiting for the snapshot or the runtime to list it.
  const asksForPlan = isOwnRequest(runtime, pending) && pending?.payload.requestedMode === "plan";
  const ownPlanTurnId = asksForPlan ? state.activeTurnId : null;
  const planTurnIds = useMemo(
    () => withId(new Set([...snapshotPlanTurnIds, ...state.planTurnIds]), ownPlanTurnId),
    [snapshotPlanTurnIds, state.planTurnIds, ownPlanTurnId],
  );
  const messages = useMergedMessages(chat, context, state, pending?.payload);
  return { messages, finalizationsByTurnId, artifactsMap, subAgentStatuses, planTurnIds };
}

function useMergedMessages(
  chat: Chat,
  context: ChatSessionContext,
  state: ChatRuntimeState,
  pending?: ChatSendPayload,
) {
  const { actionApprovalsByPartId: approvals, toolStatusesByCallId } = state;
  // The snapshot is preferred only when the client, the runtime and the stored session all agree
  // that nothing is running. A missing detail is taken as "pending", so it never makes the
  // snapshot preferred.
  const isPreferred =
    !chat.sessionGenerating &&
    isTerminalSessionStatus(state.control.sessionStatus) &&
    isTerminalSessionStatus(context.sessionDetail?.status ?? "pending");
  // Held by the payload's identity, so a missing sentAt is filled with the current time once and
  // the message keeps its date over later renders.
  const pendingMessage = useMemo(() => pending && toPendingMessage(pending), [pending]);
  return useMemo(() => {
    const snapshot = {
      messages: context.snapshotMessages,
      executionByTurnId: context.snapshotExecutionByTurnId,
      finalizationsByTurnId: context.snapshotFinalizationsByTurnId,
      cursor: context.snapshotCursor,
      isPreferred,
    };
    const merged = mergeSnapshotAndLiveMessages(chat.messages, snapshot, approvals);
    // The pending message keeps its client message id. If the merged list has "m5" already,
    // nothing is added; otherwise it goes to the end. The push alters the list in place, so the
    // merge has to return an array of its own.
    if (pendingMessage && !merged.findLast(({ id }) => id === pendingMessage.id)) merged.push(pendingMessage);
    return applyToolStatuses(merged, toolStatusesByCallId);
  }, [chat.messages, context, isPreferred, approvals, pendingMessage, toolStatusesByCallId]);
}

/** For a message that the client doesn't hold, because a recovery has come between. */
function toPendingMessage({ clientMessageId: id, sentAt = Date.now(), text }: ChatSendPayload): UiMessage | undefined {
  // Without an id the message couldn't be told from its stored copy, so none is drawn.
  if (!id) return undefined;
  return { id, role: "user", createdAt: new Date(sentAt), parts: text ? [{ type: "text", content: text }] : [] };
}

type Artifacts = ReadonlyMap<string, readonly LiveArtifact[]>;

/** Both hold the files of final messages only. */
function joinArtifacts(stored: Artifacts, live: Artifacts): Artifacts {
  const joined = new Map(stored);
  // Files of a message known to both are merged, not replaced. The copy above keeps the snapshot's
  // map unaltered.
  for (const [messageId, artifacts] of live) joined.set(messageId, mergeArtifacts(stored.get(messageId), artifacts));
  return joined;
}

type SubAgents = ReadonlyMap<string, SubAgentStatus>;

/** The runtime's word holds, unless it has missed a child's end. */
function joinSubAgents(stored: SubAgents, live: SubAgents): SubAgents {
  // If the runtime has a child as running and the snapshot has it as ended, the live entry is
  // dropped and the stored one stays. A child that the snapshot doesn't know counts as "pending"
  // there, so its live entry is kept.
  const hasMissedEnd = (id: string, { status }: SubAgentStatus) =>
    !isTerminalSessionStatus(status) && isTerminalSessionStatus(stored.get(id)?.status ?? "pending");
  return new Map([...stored, ...[...live].filter(([id, child]) => !hasMissedEnd(id, child))]);
}
