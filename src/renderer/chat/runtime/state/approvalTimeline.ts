import type { ChatRunEvent, ChatRunEventOf } from "@korvane/protocol";
import type { ApprovalTimelineCursor, ChatRuntimeState } from "./ChatRuntimeState.ts";
import { withEntry } from "./copyOnWrite.ts";

type Approvals = ChatRuntimeState["actionApprovalsByPartId"];

/** Follows the turn's output, so that an approval announced next can be shown right after it. */
export function advanceApprovalCursor(
  held: ApprovalTimelineCursor | null,
  turnId: string | null,
  event: ChatRunEvent,
): ApprovalTimelineCursor | null {
  if (!turnId) return held;
  const cursor: ApprovalTimelineCursor =
    held?.turnId === turnId
      ? held
      : { turnId, precedingToolCallId: null, textIndex: 0, newTextSegment: true, boundary: null };
  switch (event.type) {
    case "TOOL_CALL_START": {
      const id = event.toolCallId;
      return { turnId, precedingToolCallId: id, textIndex: 0, newTextSegment: true, boundary: { kind: "tool", id } };
    }
    case "TEXT_MESSAGE_START":
      return { ...cursor, newTextSegment: true };
    case "TEXT_MESSAGE_CONTENT":
      return afterText(cursor, event);
    case "REASONING_MESSAGE_CONTENT":
      return { ...cursor, boundary: { kind: "thinking", id: event.messageId } };
    default:
      return held;
  }
}

function afterText(
  cursor: ApprovalTimelineCursor,
  event: ChatRunEventOf<"TEXT_MESSAGE_CONTENT">,
): ApprovalTimelineCursor {
  const { turnId, precedingToolCallId, newTextSegment, boundary } = cursor;
  const textIndex = newTextSegment ? cursor.textIndex + 1 : cursor.textIndex;
  const textSoFar = boundary?.kind === "text" && !newTextSegment ? boundary.content : "";
  const content = event.content ?? textSoFar + event.delta;
  return {
    turnId,
    precedingToolCallId,
    textIndex,
    newTextSegment: false,
    boundary: { kind: "text", content, precedingToolCallId, textIndex },
  };
}

/** Tells the approvals that are anchored to the text before the cursor's what follows them. */
export function noteFollowingText(approvals: Approvals, cursor: ApprovalTimelineCursor | null): Approvals {
  if (cursor?.boundary?.kind !== "text") return approvals;
  let noted = approvals;
  for (const [partId, entry] of approvals) {
    const { boundary } = entry;
    const isJustBefore =
      entry.presentationTurnId === cursor.turnId &&
      boundary?.kind === "text" &&
      boundary.precedingToolCallId === cursor.precedingToolCallId &&
      boundary.textIndex === cursor.textIndex - 1;
    if (isJustBefore) noted = withEntry(noted, partId, { ...entry, followingText: cursor.boundary.content });
  }
  return noted;
}
