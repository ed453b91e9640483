import { nonBlankText, positiveInteger, strictRecord } from "../checkKit.ts";
import * as z from "../z.ts";
import { WaitingCard } from "./waitings.ts";

/** Names the turn whose action executions hold the operation's results. */
export const ApprovalDetailRef = strictRecord({
  sessionId: nonBlankText,
  turnId: nonBlankText,
  executionId: nonBlankText.nullable(),
});
export type ApprovalDetailRef = z.infer<typeof ApprovalDetailRef>;

export const ToolExecutionStatus = z.enum(["not_started", "running", "succeeded", "failed", "cancelled", "unknown"]);
export type ToolExecutionStatus = z.infer<typeof ToolExecutionStatus>;

/** An operation that the user was asked to approve, kept in the message so that the decision stays visible. */
export const ActionApprovalPart = strictRecord({
  type: z.literal("action-approval"),
  partId: nonBlankText,
  cardId: nonBlankText,
  toolCallId: nonBlankText,
  waitingId: nonBlankText,
  executionId: nonBlankText.nullable(),
  version: positiveInteger,
  preview: WaitingCard.extend({ kind: z.literal("approval") }),
  authorizationStatus: z.enum(["pending", "allowed", "rejected"]),
  authorizationReported: z.boolean(),
  decidedAt: nonBlankText.nullable(),
  requestedAt: nonBlankText,
  toolExecutionStatus: ToolExecutionStatus,
  detailRef: ApprovalDetailRef.nullable(),
});
export type ActionApprovalPart = z.infer<typeof ActionApprovalPart>;

/** Stored messages and live events tell of one approval in any order; a decision or an outcome is never taken back. */
export function mergeActionApproval(
  held: ActionApprovalPart | undefined,
  received: ActionApprovalPart,
): ActionApprovalPart {
  if (!held) return received;
  const contradictsDecision =
    held.authorizationStatus !== "pending" && received.authorizationStatus !== held.authorizationStatus;
  if (received.version < held.version || contradictsDecision) return held;
  return {
    ...received,
    preview: held.preview,
    authorizationReported: held.authorizationReported || received.authorizationReported,
    decidedAt: held.decidedAt ?? received.decidedAt,
    detailRef: held.detailRef ?? received.detailRef,
    toolExecutionStatus: furthestStatus(held.toolExecutionStatus, received.toolExecutionStatus),
  };
}

function furthestStatus(held: ToolExecutionStatus, received: ToolExecutionStatus): ToolExecutionStatus {
  if (held === "succeeded" || held === "failed" || held === "cancelled") return held;
  return held === "running" && (received === "not_started" || received === "unknown") ? held : received;
}
