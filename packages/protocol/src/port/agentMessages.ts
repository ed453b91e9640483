/*
 * Checks an unknown value from the agent's port against the one schema that belongs to its `type`.
 * A single table maps type names to schemas, and both the lookup at run time and the static types
 * are derived from it, so a new message needs only a new entry. Each key must equal the `type`
 * that its schema demands, or the message would be refused by its own schema.
 */
import { type CheckResult, check, isPlainObject } from "../checkKit.ts";
import { ToolPresentationUpdatedMessage } from "../tool-presentation/presentationSnapshots.ts";
import type * as z from "../z.ts";
import {
  BoardChangedMessage,
  ChatDeliveryRejectedMessage,
  ChatErrorMessage,
  ChatResyncRequiredMessage,
  InboxChangedMessage,
  InboxPushMessage,
} from "./agentNotices.ts";
import { ChatEventMessage } from "./ChatEventMessage.ts";
import { ChatTurnActionExecutionsResult } from "./ChatTurnActionExecutionsResult.ts";
import {
  ChatCancelResult,
  ChatContextStripResult,
  ChatFeedbackSubmitResult,
  ChatHistoryResult,
  ChatPlanReviewResolveResult,
  ChatSessionArchiveResult,
  ChatSessionDeleteResult,
  ChatSessionDetailResult,
  ChatSessionListResult,
  ChatSessionRecommendationResult,
  ChatSessionTitleUpdateResult,
  ChatSessionUnarchiveResult,
  ChatSnapshotAnswer,
  ChatSubscribeResult,
  ChatTurnReplayResult,
  ChatUnsubscribeResult,
} from "./chatAnswers.ts";

/** Everything that the agent posts on a window's port besides control results, by `type`. */
const agentPortMessages = {
  "chat-event": ChatEventMessage,
  "chat-error": ChatErrorMessage,
  "chat-resync-required": ChatResyncRequiredMessage,
  "chat-delivery-rejected": ChatDeliveryRejectedMessage,
  "chat-history-result": ChatHistoryResult,
  "chat-snapshot-result": ChatSnapshotAnswer,
  "chat-subscribe-result": ChatSubscribeResult,
  "chat-unsubscribe-result": ChatUnsubscribeResult,
  "chat-cancel-result": ChatCancelResult,
  "chat-session-list-result": ChatSessionListResult,
  "chat-session-detail-result": ChatSessionDetailResult,
  "chat-session-recommendation-result": ChatSessionRecommendationResult,
  "chat-session-title-update-result": ChatSessionTitleUpdateResult,
  "chat-session-archive-result": ChatSessionArchiveResult,
  "chat-session-unarchive-result": ChatSessionUnarchiveResult,
  "chat-session-delete-result": ChatSessionDeleteResult,
  "chat-feedback-submit-result": ChatFeedbackSubmitResult,
  "chat-plan-review-resolve-result": ChatPlanReviewResolveResult,
  "chat-context-strip-result": ChatContextStripResult,
  "chat-turn-replay-result": ChatTurnReplayResult,
  "chat-turn-action-executions-result": ChatTurnActionExecutionsResult,
  "inbox-push": InboxPushMessage,
  "inbox-changed": InboxChangedMessage,
  "board-changed": BoardChangedMessage,
  "tool-presentation.updated": ToolPresentationUpdatedMessage,
};

export type AgentPortMessageType = keyof typeof agentPortMessages;
/**
 * Gives the message for one type name; for a union of names it gives the union of their messages,
 * which AgentPortMessage relies on.
 */
export type AgentPortMessageOf<Type extends AgentPortMessageType> = z.infer<(typeof agentPortMessages)[Type]>;
export type AgentPortMessage = AgentPortMessageOf<AgentPortMessageType>;

/** An answer without its error form. */
export type SuccessForm<Answer> = Exclude<Answer, { error: unknown }>;

/**
 * Does not throw on an unknown type but returns a result with `ok: false`, so the caller has to
 * look at `ok` first.
 */
export function checkAgentPortMessage(given: unknown): CheckResult<AgentPortMessage> {
  // Choosing the schema first keeps the issues to those of the intended message, instead of those
  // of every form in a large union.
  if (isPlainObject(given) && isAgentPortMessageType(given.type))
    return check<AgentPortMessage>(agentPortMessages[given.type], given);
  // A value that is no plain object and an object with an unknown `type` both get this same issue.
  return { ok: false, issues: [{ path: ["type"], message: "Unknown message type" }] };
}

function isAgentPortMessageType(type: unknown): type is AgentPortMessageType {
  // Counts own keys only. With `in`, inherited names such as "toString" would pass and the lookup
  // would return a function instead of a schema.
  return typeof type === "string" && Object.hasOwn(agentPortMessages, type);
}
