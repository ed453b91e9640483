/*
 * Shapes for a chat session as the pages receive it: a short entry for the list and a detail for
 * the opened session. Both spread the same base fields. The detail adds what the session is doing
 * now, such as its active turn and open waiting, along with its project, its cards and what the
 * composer may send.
 */
import { maybeText, nonBlankText, strictRecord, textOrNull } from "../checkKit.ts";
import * as z from "../z.ts";
import { TaskStepCard, TodoCard } from "./agentState.ts";
import { ContextStripSummary } from "./chatFiles.ts";
import {
  AuthorizationPreference,
  ChatRequestKind,
  ChatSessionStatus,
  ChatSubmitKind,
  ChatTurnStatus,
  SessionChannel,
  TitleSource,
} from "./chatStates.ts";
import { ModelOption } from "./ModelOption.ts";
import { PlanReview } from "./planReviews.ts";
import { PageRef } from "./requestData.ts";
import { WaitingKind, WaitingRequest } from "./waitings.ts";

/**
 * Plain fields, not a schema, so that both records below can spread them. A required field added
 * here becomes required in the list entry and in the detail at once.
 */
const listedSession = {
  sessionId: nonBlankText,
  title: nonBlankText,
  titleSource: TitleSource,
  status: ChatSessionStatus,
  /** The session takes no further requests. */
  readonly: z.boolean(),
  archived: z.boolean(),
  model: ModelOption.nullable(),
  updatedAt: nonBlankText,
};

/** One entry of the session list. */
export const ChatSessionSummary = strictRecord({
  ...listedSession,
  latestTurnStatus: ChatTurnStatus.nullable(),
  projectId: textOrNull,
  projectName: textOrNull,
  /** A proposed plan waits for the user, although the turn that proposed it is completed. */
  awaitsPlanDecision: z.boolean().optional(),
});
export type ChatSessionSummary = z.infer<typeof ChatSessionSummary>;

/**
 * Holds the requested project beside the bound one, since the two may differ.
 */
export const SessionProjectBinding = strictRecord({
  projectId: nonBlankText,
  projectName: nonBlankText,
  bindingMode: z.enum(["explicit", "default", "fallback_default"]),
  requestedProjectId: maybeText,
  requestedProjectName: maybeText,
  readonly: z.boolean(),
  readonlyReason: textOrNull,
});
export type SessionProjectBinding = z.infer<typeof SessionProjectBinding>;

export const SessionAgentRef = strictRecord({
  id: nonBlankText,
  name: nonBlankText,
  type: z.enum(["primary", "subagent"]),
});
export type SessionAgentRef = z.infer<typeof SessionAgentRef>;

/**
 * `status` takes every turn status, so the record also fits a turn that has ended, which is where
 * `endedAt` and the error fields come in. As an example for `workingSince`: a turn that started at
 * 10:00 and paused for five minutes has 10:05 there.
 */
export const ChatActiveTurn = strictRecord({
  turnId: nonBlankText,
  /** Shared by the turns that the user sees as one. */
  logicalTurnId: nonBlankText,
  status: ChatTurnStatus,
  requestKind: ChatRequestKind,
  waitingKind: WaitingKind.nullable(),
  startedAt: nonBlankText,
  /** For a running turn: when it would have begun, had it worked without a pause. */
  workingSince: nonBlankText.optional(),
  endedAt: textOrNull,
  errorMessage: textOrNull,
  errorType: textOrNull,
  errorCode: textOrNull,
  errorSuggestion: textOrNull,
});
export type ChatActiveTurn = z.infer<typeof ChatActiveTurn>;

/**
 * `project`, `waiting` and `activeTurn` have to be present, with null for none, while `planReview`
 * and the two cards may also be left out. `canSend` and `submitKind` are checked separately, so
 * whoever builds the detail has to keep false and "none" together.
 */
export const ChatSessionDetail = strictRecord({
  ...listedSession,
  authorizationPreference: AuthorizationPreference,
  readonlyReason: textOrNull,
  canSend: z.boolean(),
  canStop: z.boolean(),
  submitKind: ChatSubmitKind,
  interruptReason: textOrNull,
  storeId: textOrNull,
  url: textOrNull,
  project: SessionProjectBinding.nullable(),
  pageRefs: z.array(PageRef),
  waiting: WaitingRequest.nullable(),
  activeTurn: ChatActiveTurn.nullable(),
  planReview: PlanReview.nullish(),
  taskStepCard: TaskStepCard.nullish(),
  todoCard: TodoCard.nullish(),
  contextStripSummary: ContextStripSummary,
  createdAt: nonBlankText,
  agent: SessionAgentRef.optional(),
  channel: SessionChannel.optional(),
  parentSessionId: nonBlankText.nullish(),
});
export type ChatSessionDetail = z.infer<typeof ChatSessionDetail>;
