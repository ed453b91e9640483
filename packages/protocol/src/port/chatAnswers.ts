/*
 * Sets out the agent's answers to a page's chat requests as schemas, with the static types
 * inferred from them. Most come from `answerForms`, which takes the fields of a successful answer
 * and those of a failed one. A failed answer carries an `error` beside the ids that tell what it
 * belongs to, and in the two list answers also an empty list. Subscribe, unsubscribe and cancel
 * have a single form. Shapes from the chat folder are spread flat next to `type`, so a field added
 * there becomes part of the answer here.
 */
import { ChatContextStrip } from "../chat/chatFiles.ts";
import { ChatMessage } from "../chat/chatMessages.ts";
import { ChatSessionDetail, ChatSessionSummary } from "../chat/chatSessions.ts";
import { ChatSessionStatus } from "../chat/chatStates.ts";
import { ChatTurnReplay, SnapshotTurn } from "../chat/chatTurns.ts";
import { SessionRecommendation } from "../chat/recommendations.ts";
import { nonBlankText, nonNegativeInteger, positiveInteger, strictRecord } from "../checkKit.ts";
import * as z from "../z.ts";
import { answerForms } from "./answerForms.ts";
import { ChatEventMessage } from "./ChatEventMessage.ts";
import { portMessage } from "./portMessage.ts";

const sessionId = nonBlankText;
const requestId = nonBlankText;
const turnId = nonBlankText;
const updatedAt = nonBlankText;
/**
 * Only the successful forms spread this. The two fields aren't tied to each other: `hasMore` must
 * be there, while `nextCursor` may be absent whatever `hasMore` says.
 */
const paging = { nextCursor: z.string().optional(), hasMore: z.boolean() };

/**
 * The failed form still has `messages` and `hasMore`, pinned to an empty list and false, so a
 * reader can go through the list before it looks for an error. One message together with an
 * `error` fits neither form.
 */
export const ChatHistoryResult = answerForms(
  "chat-history-result",
  { sessionId, messages: z.array(ChatMessage), ...paging },
  { sessionId, messages: z.array(ChatMessage).length(0), hasMore: z.literal(false) },
);
export type ChatHistoryResult = z.infer<typeof ChatHistoryResult>;

/**
 * A nested session keeps its own id, status and messages, so a snapshot can carry it beside the
 * main session's `messages` without mixing the two lists.
 */
export const SubAgentSession = strictRecord({
  sessionId,
  toolCallId: nonBlankText.optional(),
  title: nonBlankText,
  status: ChatSessionStatus,
  messages: z.array(ChatMessage),
});
export type SubAgentSession = z.infer<typeof SubAgentSession>;

/** A session's state at one point of its event stream. */
export const ChatSnapshotResult = portMessage("chat-snapshot-result", {
  sessionId,
  streamEpoch: nonBlankText,
  /** The last event that `detail` and `messages` include. */
  atSeq: nonNegativeInteger,
  /** `replayEvents` are the envelopes after this one. */
  replayAfterSeq: nonNegativeInteger,
  asOf: nonBlankText,
  detail: ChatSessionDetail,
  messages: z.array(ChatMessage),
  subAgentSessions: z.array(SubAgentSession).optional(),
  replayEvents: z.array(ChatEventMessage).optional(),
  turns: z.array(SnapshotTurn),
  /** The range that was asked for, if any. */
  turnLimit: positiveInteger.optional(),
  beforeTurnId: turnId.optional(),
  /** Only with a `turnLimit`. */
  hasOlderTurns: z.boolean().optional(),
  /** The finished turns, each with the number of its last event. */
  presentationTombstones: z.array(strictRecord({ turnId, terminalSeq: positiveInteger })),
});
export type ChatSnapshotResult = z.infer<typeof ChatSnapshotResult>;

/**
 * The same snapshot, or a failure that names just the session. Use this where an answer may be
 * either; `ChatSnapshotResult` alone has no `error`. The type string must stay equal to the one
 * above, as both describe the same message.
 */
export const ChatSnapshotAnswer = answerForms("chat-snapshot-result", ChatSnapshotResult.shape, { sessionId });
export type ChatSnapshotAnswer = z.infer<typeof ChatSnapshotAnswer>;

/**
 * `nextExpectedSeq` may be 0, so test it against undefined and not for truthiness. `streamEpoch`
 * may be absent, and without it the number can't be compared with a cursor of a known epoch.
 */
export const ChatSubscribeResult = portMessage("chat-subscribe-result", {
  sessionId,
  subscribed: z.literal(true),
  streamEpoch: nonBlankText.optional(),
  nextExpectedSeq: nonNegativeInteger,
});
export type ChatSubscribeResult = z.infer<typeof ChatSubscribeResult>;

export const ChatUnsubscribeResult = portMessage("chat-unsubscribe-result", {
  sessionId,
  unsubscribed: z.literal(true),
});
export type ChatUnsubscribeResult = z.infer<typeof ChatUnsubscribeResult>;

/**
 * A cancel that isn't accepted is still a regular answer, with `accepted` false and no `error`.
 * `sessionId` is optional here just as in the `chat-cancel` message.
 */
export const ChatCancelResult = portMessage("chat-cancel-result", {
  requestId,
  sessionId: sessionId.optional(),
  accepted: z.boolean(),
  updatedAt,
});
export type ChatCancelResult = z.infer<typeof ChatCancelResult>;

/**
 * A list belongs to no single session, so both forms repeat `requestId` instead of a session id.
 * As with the history, a failure has an empty list and `hasMore` false.
 */
export const ChatSessionListResult = answerForms(
  "chat-session-list-result",
  { requestId, items: z.array(ChatSessionSummary), ...paging },
  { requestId, items: z.array(ChatSessionSummary).length(0), hasMore: z.literal(false) },
);
export type ChatSessionListResult = z.infer<typeof ChatSessionListResult>;

export const ChatSessionDetailResult = answerForms("chat-session-detail-result", ChatSessionDetail.shape, {
  sessionId,
});
export type ChatSessionDetailResult = z.infer<typeof ChatSessionDetailResult>;

export const ChatSessionRecommendationResult = answerForms(
  "chat-session-recommendation-result",
  SessionRecommendation.shape,
  { sessionId },
);
export type ChatSessionRecommendationResult = z.infer<typeof ChatSessionRecommendationResult>;

/**
 * Only a title set by hand fits: `titleSource` "auto" is refused in this answer, even when all
 * other fields are right.
 */
export const ChatSessionTitleUpdateResult = answerForms(
  "chat-session-title-update-result",
  { sessionId, title: nonBlankText, titleSource: z.literal("manual"), updatedAt },
  { sessionId },
);
export type ChatSessionTitleUpdateResult = z.infer<typeof ChatSessionTitleUpdateResult>;

/**
 * `archived` is a literal, so this answer can't report false; the unarchive answer below is its
 * mirror image and can't report true.
 */
export const ChatSessionArchiveResult = answerForms(
  "chat-session-archive-result",
  { sessionId, archived: z.literal(true), updatedAt },
  { sessionId },
);
export type ChatSessionArchiveResult = z.infer<typeof ChatSessionArchiveResult>;

export const ChatSessionUnarchiveResult = answerForms(
  "chat-session-unarchive-result",
  { sessionId, archived: z.literal(false), updatedAt },
  { sessionId },
);
export type ChatSessionUnarchiveResult = z.infer<typeof ChatSessionUnarchiveResult>;

export const ChatSessionDeleteResult = answerForms(
  "chat-session-delete-result",
  { sessionId, deleted: z.literal(true), deletedAt: nonBlankText },
  { sessionId },
);
export type ChatSessionDeleteResult = z.infer<typeof ChatSessionDeleteResult>;

/**
 * Both forms repeat `turnId` as well as `sessionId`, because one session can have ratings on
 * several turns and a failure must point to the right one.
 */
export const ChatFeedbackSubmitResult = answerForms(
  "chat-feedback-submit-result",
  { feedbackId: nonBlankText, sessionId, turnId, updatedAt },
  { sessionId, turnId },
);
export type ChatFeedbackSubmitResult = z.infer<typeof ChatFeedbackSubmitResult>;

/** The review's new state comes separately, as the custom event "plan-review-updated". */
export const ChatPlanReviewResolveResult = answerForms(
  "chat-plan-review-resolve-result",
  { sessionId, interactionId: nonBlankText, action: z.enum(["approve", "feedback", "dismiss"]), planReview: z.null() },
  { sessionId, interactionId: nonBlankText },
);
export type ChatPlanReviewResolveResult = z.infer<typeof ChatPlanReviewResolveResult>;

export const ChatContextStripResult = answerForms("chat-context-strip-result", ChatContextStrip.shape, { sessionId });
export type ChatContextStripResult = z.infer<typeof ChatContextStripResult>;

/**
 * The turn is what identifies this answer. In a failure the session id may be absent, and being a
 * plain string it isn't held to the non-blank rule of the other ids.
 */
export const ChatTurnReplayResult = answerForms("chat-turn-replay-result", ChatTurnReplay.shape, {
  turnId,
  sessionId: z.string().optional(),
});
export type ChatTurnReplayResult = z.infer<typeof ChatTurnReplayResult>;
