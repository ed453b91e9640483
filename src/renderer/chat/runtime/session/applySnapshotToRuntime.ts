import {
  type ChatSnapshotResult,
  isActiveSessionStatus,
  isSnapshotCursorNewer,
  isTerminalSessionStatus,
  type StreamCursor,
} from "@korvane/protocol";
import type { ChatRuntimeHandle, ChatRuntimeSnapshot } from "../registry/ChatRuntimeHandle.ts";
import type { PendingChatRequest } from "../requests/ChatSendPayload.ts";
import type { SessionDetail } from "../transport/normalizeSessionDetail.ts";
import type { SnapshotRecords } from "./useSnapshotRecords.ts";

interface Arrival {
  snapshot: ChatSnapshotResult;
  detail: SessionDetail;
  records: Pick<SnapshotRecords, "snapshotExecutionByTurnId" | "snapshotFinalizationsByTurnId">;
  /** Of the snapshot before it. */
  previousCursor: StreamCursor | null;
  pendingRequest: PendingChatRequest | null;
  live: boolean;
}

/** The runtime's active request is the one that this conversation sent. */
export function isOwnRequest({ activeRequestId }: ChatRuntimeSnapshot, pending: PendingChatRequest | null): boolean {
  return activeRequestId !== null && pending?.requestId === activeRequestId;
}

/** Tells the runtime of a snapshot that has just come. True when it was taken, and is as new as the last event. */
export function applySnapshotToRuntime(runtime: ChatRuntimeHandle, arrival: Arrival): boolean {
  const { snapshot, detail, records, previousCursor, pendingRequest, live } = arrival;
  const before = runtime.getSnapshot();
  const missedEnd =
    isActiveSessionStatus(before.state.control.sessionStatus) &&
    isTerminalSessionStatus(detail.status) &&
    // One that stands where the last one stood tells of the run before the own request.
    (!isOwnRequest(before, pendingRequest) || isSnapshotCursorNewer(snapshot, previousCursor));
  if (missedEnd) {
    const { snapshotExecutionByTurnId: executions, snapshotFinalizationsByTurnId: finalizations } = records;
    runtime.recoverTerminalSnapshot(detail, snapshot.atSeq, executions, finalizations);
  }

  const now = runtime.getSnapshot();
  if (isOwnRequest(now, pendingRequest) && detail.status !== "waiting") return false;
  runtime.applySessionDetail(detail, live ? "live-revalidation" : "session-reentry", snapshot);
  return snapshot.atSeq >= now.state.control.lastSeq;
}
