/*
 * Defines what a page may post on its port: chat requests, reads of history and sessions,
 * subscriptions, changes to a session, ratings and plan decisions. `PagePortMessage` joins them
 * into one union told apart by `type`, so a message is checked against the one record that its
 * type selects. Some members have a schema of their own, others are written inside the union and
 * can be reached as types through `PagePortMessageOf`. Records built with `portMessage` are
 * strict, so a new field must be added here before a page may send it.
 */
import { BiDashboardReference } from "../boards/boardReference.ts";
import { FeedbackTags } from "../chat/chatMessages.ts";
import { ChatReference } from "../chat/chatReferences.ts";
import {
  AuthorizationPreference,
  ChatRequestKind,
  ChatSessionMode,
  ChatSessionStatus,
  ChatTurnMode,
} from "../chat/chatStates.ts";
import { planReviewDecisionWith } from "../chat/planReviews.ts";
import { ChatRequestData, RequestedSkill, skillOrderIsContinuous } from "../chat/requestData.ts";
import { WaitingAnswer, WaitingResolution } from "../chat/waitings.ts";
import { maybeText, nonBlankText, nonNegativeInteger, positiveInteger, taggedBy, withRules } from "../checkKit.ts";
import * as z from "../z.ts";
import { portMessage } from "./portMessage.ts";

const sessionId = nonBlankText;
const requestId = nonBlankText;
const turnId = nonBlankText;

/** Starts a run; without `sessionId`, in a new session. Every envelope of the run repeats `requestId`. */
export const ChatRequestMessage = withRules(
  portMessage("chat-request", {
    requestId,
    clientMessageId: nonBlankText.optional(),
    modelRef: nonBlankText,
    modelDisplayName: nonBlankText,
    sessionId: sessionId.optional(),
    sessionMode: ChatSessionMode.optional(),
    authorizationPreference: AuthorizationPreference.optional(),
    requestedMode: ChatTurnMode.optional(),
    /** Absent means "user_message". */
    requestKind: ChatRequestKind.optional(),
    input: maybeText,
    /** Others may have written some of the input. */
    isPasted: z.boolean().optional(),
    data: ChatRequestData,
    biDashboard: BiDashboardReference.nullish(),
    references: z.array(ChatReference).nullish(),
    requestedSkills: z.array(RequestedSkill).nullish(),
    waitingId: maybeText,
    waitingVersion: positiveInteger.nullish(),
    waitingResolution: WaitingResolution.nullish(),
    answers: z.array(WaitingAnswer).nullish(),
    regenerateFromTurnId: maybeText,
    editFromTurnId: maybeText,
    replaceUserMessageId: maybeText,
    /** Added by the bridge. */
    contextLifecycleGeneration: nonNegativeInteger.optional(),
  }),
  skillOrderIsContinuous,
);
/**
 * The type can't express the rule on skill order. A request whose skills have the orders 1, 2, 4
 * compiles but fails the check, while 2, 1 passes, since the place in the array doesn't count.
 */
export type ChatRequestMessage = z.infer<typeof ChatRequestMessage>;

/**
 * `cursor` continues from the `nextCursor` of an earlier history answer. For the first page leave
 * it out: neither null nor a blank string passes here, unlike in the session list, which takes
 * null.
 */
export const ChatHistoryGet = portMessage("chat-history-get", {
  sessionId,
  cursor: nonBlankText.optional(),
  limit: positiveInteger.optional(),
});
export type ChatHistoryGet = z.infer<typeof ChatHistoryGet>;

/**
 * `sessionId` may be left out, as it may be in a `chat-request` that opens a new session;
 * `requestId` is needed in either case and comes back in the answer.
 */
export const ChatCancel = portMessage("chat-cancel", { requestId, sessionId: sessionId.optional() });
export type ChatCancel = z.infer<typeof ChatCancel>;

/**
 * The filters may be null as well as absent, so a page can post its whole filter state without
 * removing unset fields. `requestId` is required, because no session id is there to match the
 * answer by.
 */
export const ChatSessionListGet = portMessage("chat-session-list-get", {
  requestId,
  cursor: nonBlankText.nullish(),
  limit: positiveInteger.nullish(),
  keyword: maybeText,
  status: z.array(ChatSessionStatus).nullish(),
  archived: z.boolean().nullish(),
  projectId: maybeText,
  sort: z.literal("updatedAtDesc").nullish(),
});
export type ChatSessionListGet = z.infer<typeof ChatSessionListGet>;

/**
 * Withdrawing is a value of its own, so `value` is always required and a missing one is never read
 * as a withdrawal. `tags` may be absent but not null.
 */
export const ChatFeedbackSubmit = portMessage("chat-feedback-submit", {
  sessionId,
  turnId,
  /** "unrated" withdraws the rating. */
  value: z.enum(["unrated", "up", "down"]),
  reason: maybeText,
  tags: FeedbackTags.optional(),
});
export type ChatFeedbackSubmit = z.infer<typeof ChatFeedbackSubmit>;

/**
 * With a `requestId` besides the two ids, two reads of the same turn can be told apart.
 */
export const ChatTurnActionExecutionsGet = portMessage("chat-turn-action-executions-get", {
  requestId,
  sessionId,
  turnId,
});
export type ChatTurnActionExecutionsGet = z.infer<typeof ChatTurnActionExecutionsGet>;

/** Everything that a page posts on its port besides control requests. */
export const PagePortMessage = taggedBy("type", [
  ChatRequestMessage,
  ChatHistoryGet,
  portMessage("chat-snapshot-get", {
    sessionId,
    /** Only the last turns, so that a long session opens as fast as a short one. Absent: all of them. */
    turnLimit: positiveInteger.optional(),
    /** For scrolling back: the turns before this one. */
    beforeTurnId: turnId.optional(),
  }),
  portMessage("chat-subscribe", {
    sessionId,
    streamEpoch: nonBlankText.optional(),
    afterSeq: nonNegativeInteger.optional(),
  }),
  portMessage("chat-unsubscribe", { sessionId }),
  ChatCancel,
  ChatSessionListGet,
  portMessage("chat-session-detail-get", { sessionId }),
  portMessage("chat-session-recommendation-get", { sessionId }),
  portMessage("chat-session-title-update", { sessionId, title: nonBlankText }),
  portMessage("chat-session-archive", { sessionId }),
  portMessage("chat-session-unarchive", { sessionId }),
  portMessage("chat-session-delete", { sessionId }),
  ChatFeedbackSubmit,
  planReviewDecisionWith({ type: z.literal("chat-plan-review-resolve") }),
  portMessage("chat-context-strip-get", { sessionId }),
  portMessage("chat-turn-replay-get", { turnId, sessionId: maybeText }),
  ChatTurnActionExecutionsGet,
  portMessage("inbox-set-focused-session", { sessionId: sessionId.nullable() }),
]);
export type PagePortMessage = z.infer<typeof PagePortMessage>;

/**
 * Picks one member by its type string: `PagePortMessageOf<"chat-unsubscribe">` is the record with
 * `type` and `sessionId`. The constraint on `Type` turns a misspelt string into a compile error
 * instead of a silent `never`.
 */
export type PagePortMessageOf<Type extends PagePortMessage["type"]> = Extract<PagePortMessage, { type: Type }>;
