import { isSnapshotCursorNewer, type StreamCursor } from "@korvane/protocol";
import type { ChatRuntimeState } from "../state/ChatRuntimeState.ts";
import { enrichLiveMessage } from "./enrichLiveMessage.ts";
import type { SnapshotThread } from "./snapshotToUiMessages.ts";
import type { UiMessage } from "./UiMessage.ts";

export interface MergedSnapshot extends Pick<SnapshotThread, "executionByTurnId" | "finalizationsByTurnId"> {
  messages: readonly UiMessage[];
  cursor: StreamCursor | null;
  /** Nothing runs, by anybody's account, so all of it is final. */
  isPreferred: boolean;
}

/** The snapshot's messages in their order, then the live ones that it doesn't have yet. */
export function mergeSnapshotAndLiveMessages(
  liveMessages: readonly UiMessage[],
  snapshot: MergedSnapshot,
  liveApprovals: ChatRuntimeState["actionApprovalsByPartId"],
): UiMessage[] {
  const unmatched = new Map(liveMessages.map((message) => [message.id, message]));
  const merged = snapshot.messages.map((stored) => {
    const live = unmatched.get(stored.id);
    unmatched.delete(stored.id);
    // Only the snapshot's own word counts: one from before the turn's end holds half of its answer.
    const isFinal = snapshot.isPreferred || snapshot.finalizationsByTurnId.has(stored.turnId ?? "");
    if (!live || live === stored || stored.role === "user" || isFinal) return stored;
    return enrichLiveMessage(live, stored, liveApprovals);
  });
  return [...merged, ...[...unmatched.values()].filter((message) => !isOfDroppedTurn(message, snapshot))];
}

/** A retry drops the failed turn: a snapshot that is newer than one of its messages doesn't list it. */
function isOfDroppedTurn({ turnId, messageId, openedAt }: UiMessage, snapshot: MergedSnapshot): boolean {
  if (!turnId || !snapshot.cursor || snapshot.executionByTurnId.has(turnId)) return false;
  const wasStored = messageId !== undefined;
  return wasStored || !isSnapshotCursorNewer(openedAt, snapshot.cursor);
}

/** The runtime has heard of every call's end, also while the client didn't follow. */
export function applyToolStatuses(
  messages: readonly UiMessage[],
  statuses: ChatRuntimeState["toolStatusesByCallId"],
): readonly UiMessage[] {
  if (statuses.size === 0) return messages;
  const newsFor = (part: UiMessage["parts"][number]) => {
    if (part.type !== "tool-call") return undefined;
    const status = statuses.get(part.toolCallId ?? "");
    return status === (part.status === "succeeded" ? "completed" : part.status) ? undefined : status;
  };
  return messages.map((message) => {
    if (!message.parts.some(newsFor)) return message;
    const parts = message.parts.map((part) => {
      const status = newsFor(part);
      return status && part.type === "tool-call" ? { ...part, status } : part;
    });
    return { ...message, parts };
  });
}
