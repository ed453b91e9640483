/*
 * Turns a snapshot into the records that the views read. Messages and turns, sub-agent sessions
 * and the detail are each converted under their own memo, then joined into one object. A new
 * snapshot that reuses its messages and turns arrays therefore keeps the identity of the thread's
 * records, even if its cursor has moved.
 */
import { type ChatSnapshotResult, check, ModelSwitchNotice, type StreamCursor } from "@korvane/protocol";
import { useMemo } from "react";
import { type SnapshotThread, snapshotToUiMessages } from "../messages/snapshotToUiMessages.ts";
import type { SubAgentStatus } from "../state/ChatRuntimeState.ts";
import { normalizeSessionDetail, type SessionDetail } from "../transport/normalizeSessionDetail.ts";

/** What the views read of a snapshot. All empty while there is none. */
export interface SnapshotRecords {
  snapshotMessages: SnapshotThread["messages"];
  snapshotArtifactsMap: SnapshotThread["artifactsMap"];
  snapshotFinalizationsByTurnId: SnapshotThread["finalizationsByTurnId"];
  snapshotExecutionByTurnId: SnapshotThread["executionByTurnId"];
  snapshotPlanTurnIds: SnapshotThread["planTurnIds"];
  /** Of the user's messages. */
  snapshotMessageIds: ReadonlySet<string>;
  /**
   * Holds only the notices that passed the schema check in readThread.
   */
  snapshotModelSwitchByMessageId: ReadonlyMap<string, ModelSwitchNotice>;
  snapshotSubAgentStatuses: ReadonlyMap<string, SubAgentStatus>;
  /**
   * Null unless the snapshot names a stream epoch, since a sequence number means nothing without
   * one.
   */
  snapshotCursor: StreamCursor | null;
  sessionDetail: SessionDetail | null;
}

export function useSnapshotRecords(snapshot: ChatSnapshotResult | null): SnapshotRecords {
  // With no snapshot every part is undefined, so the memos' dependencies stay equal and the empty
  // records are built once, not at each render.
  const { messages, turns, subAgentSessions, detail, streamEpoch, atSeq = 0 } = snapshot ?? {};
  const thread = useMemo(() => readThread(messages, turns), [messages, turns]);
  const snapshotSubAgentStatuses = useMemo(() => readSubAgents(subAgentSessions), [subAgentSessions]);
  const sessionDetail = useMemo(() => (detail ? normalizeSessionDetail(detail) : null), [detail]);
  return useMemo(() => {
    const snapshotCursor = streamEpoch ? { streamEpoch, atSeq } : null;
    return { ...thread, snapshotSubAgentStatuses, snapshotCursor, sessionDetail };
  }, [thread, snapshotSubAgentStatuses, sessionDetail, streamEpoch, atSeq]);
}

function readThread(messages: ChatSnapshotResult["messages"] = [], turns: ChatSnapshotResult["turns"] = []) {
  const thread = snapshotToUiMessages(messages, turns);
  const userMessages = messages.filter(({ role }) => role === "user");
  const switches = userMessages.flatMap(({ messageId, metadata }) => {
    // Metadata is checked before use. A notice that fails is left out by the empty array below, so
    // one malformed entry doesn't cost the thread its other messages.
    const notice = metadata?.model_switch ? check(ModelSwitchNotice, metadata.model_switch) : undefined;
    return notice?.ok ? [[messageId, notice.value] as const] : [];
  });
  return {
    snapshotMessages: thread.messages,
    snapshotArtifactsMap: thread.artifactsMap,
    snapshotFinalizationsByTurnId: thread.finalizationsByTurnId,
    snapshotExecutionByTurnId: thread.executionByTurnId,
    snapshotPlanTurnIds: thread.planTurnIds,
    snapshotMessageIds: new Set(userMessages.map(({ messageId }) => messageId)),
    snapshotModelSwitchByMessageId: new Map(switches),
  };
}

/**
 * Keyed by the child's session id. A child "s1" that is waiting and has no tool call becomes "s1"
 * with its title and the status "in_progress"; the toolCallId key is then absent, not undefined.
 */
function readSubAgents(children: ChatSnapshotResult["subAgentSessions"] = []) {
  return new Map<string, SubAgentStatus>(
    children.map(({ sessionId, toolCallId, title, status }) => [
      sessionId,
      { ...(toolCallId && { toolCallId }), title, status: status === "waiting" ? "in_progress" : status },
    ]),
  );
}
