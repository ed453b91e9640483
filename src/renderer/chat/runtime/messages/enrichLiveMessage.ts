import type { ChatRuntimeState } from "../state/ChatRuntimeState.ts";
import { normalizeToolName } from "../tools/toolNames.ts";
import { mergeActionApprovalParts } from "./mergeActionApprovalParts.ts";
import type { UiMessage, UiMessagePart, UiToolCallPart } from "./UiMessage.ts";

type LiveApprovals = ChatRuntimeState["actionApprovalsByPartId"];

const ENDED_STATUSES = ["completed", "complete", "succeeded", "failed", "error", "output-error", "cancelled"];

/** So that a turn's work keeps its identity while its answer streams. */
const lastEnriched = new WeakMap<UiMessage, { stored: UiMessage; liveApprovals: LiveApprovals; result: UiMessage }>();

/** A message that is still being written, with what only the snapshot knows of it. */
export function enrichLiveMessage(live: UiMessage, stored: UiMessage, liveApprovals: LiveApprovals): UiMessage {
  const last = lastEnriched.get(live);
  if (last?.stored === stored && last.liveApprovals === liveApprovals) return last.result;
  const { feedback, metadata } = stored;
  // The snapshot may have come before the events that it already tells of. What it showed of them stays on screen.
  const isBehind = writtenLength(live) < writtenLength(stored);
  const newest = isBehind ? stored : overlaySnapshotToolState(live, stored);
  const [merged = newest] = mergeActionApprovalParts([newest], liveApprovals);
  const result =
    feedback || metadata ? { ...merged, ...(feedback && { feedback }), ...(metadata && { metadata }) } : merged;
  lastEnriched.set(live, { stored, liveApprovals, result });
  return result;
}

function writtenLength({ parts }: UiMessage): number {
  return parts.reduce(
    (sum, part) => sum + (part.type === "text" || part.type === "thinking" ? part.content.length : 0),
    0,
  );
}

function overlaySnapshotToolState(live: UiMessage, stored: UiMessage): UiMessage {
  const endedCalls = new Map(
    stored.parts.flatMap((part) =>
      part.type === "tool-call" && ENDED_STATUSES.includes(part.status ?? "") ? [[part.toolCallId, part]] : [],
    ),
  );
  const parts = live.parts.map((part) =>
    part.type === "tool-call" ? withStoredEnd(part, endedCalls.get(part.toolCallId)) : part,
  );
  const missedAnswers = stored.parts.filter(
    (part) =>
      part.type === "tool-result" &&
      normalizeToolName(part.toolName ?? "") === "request_user_waiting" &&
      !live.parts.some((livePart) => holdsResultOf(livePart, part.toolCallId)),
  );
  const isUnchanged = missedAnswers.length === 0 && parts.every((part, index) => part === live.parts[index]);
  return isUnchanged ? live : { ...live, parts: [...parts, ...missedAnswers] };
}

function withStoredEnd(call: UiToolCallPart, stored: UiToolCallPart | undefined): UiToolCallPart {
  if (!stored) return call;
  const next = { ...call, status: stored.status };
  if (stored.arguments !== undefined) {
    // Null marks arguments that were read back from the result: the streamed ones are the true condition.
    const ownCondition = call.conditionArguments ?? call.arguments ?? JSON.stringify(call.input) ?? null;
    next.arguments = stored.arguments;
    next.conditionArguments = stored.conditionArguments === null ? ownCondition : stored.conditionArguments;
  }
  const fields = ["status", "arguments", "conditionArguments"] as const;
  return fields.every((field) => next[field] === call[field]) ? call : next;
}

function holdsResultOf(part: UiMessagePart, toolCallId: string | undefined): boolean {
  if (part.type === "tool-result") return part.toolCallId === toolCallId;
  return part.type === "tool-call" && part.toolCallId === toolCallId && part.result !== undefined;
}
