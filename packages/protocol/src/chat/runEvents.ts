/*
 * Defines the events that a chat run sends, as one union told apart by `type`. A small builder
 * gives the members their type and session, and shared field groups keep a start and its end in
 * step. Messages, tool calls and compactions run from a start to an end event that carries the
 * same id. Reasoning and tool argument events bring a `delta` without the whole text, so a reader
 * has to append those in order. The types at the end are derived from the union, so a new event
 * reaches them without further edits.
 */
import {
  anyFields,
  keepingRecord,
  maybeText,
  nonBlankText,
  nonNegativeInteger,
  nonNegativeNumber,
  positiveInteger,
  strictRecord,
  taggedBy,
  textOrNull,
} from "../checkKit.ts";
import * as z from "../z.ts";
import { AgentStateSnapshot, StateDeltaOperation } from "./agentState.ts";
import { ChatArtifact, TurnArtifactRef } from "./chatFiles.ts";
import { TitleSource } from "./chatStates.ts";
import { CompactionOutcome, CompactionTrigger, ToolCallOutcome, ToolResultPresentation } from "./messageParts.ts";
import { RecommendationItem } from "./recommendations.ts";
import { WaitingCard, WaitingResolution } from "./waitings.ts";

/**
 * The literal `type` is what lets taggedBy pick the member. The given fields are spread last, so
 * one named `type` or `sessionId` would replace the common one. The record is strict: a field that
 * isn't listed fails the event.
 */
const runEvent = <Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) =>
  strictRecord({ type: z.literal(type), sessionId: nonBlankText, ...fields });

/**
 * Shared by the start of a run, its three ends and both compaction events. WAITING_REQUESTED and
 * the state events carry `runId` alone, and WAITING_RESOLVED names the previous turn instead.
 */
const runIds = { runId: nonBlankText, threadId: nonBlankText };
const messageId = nonBlankText;
const toolCallId = nonBlankText;
/**
 * Lets an empty text through but not null, unlike `nonBlankText.optional()`, which turns both
 * away.
 */
const optionalText = z.string().optional();
/**
 * A message may end without its time or duration. TOOL_CALL_END and CONTEXT_COMPACTION_FINISHED
 * require both, so code that reads ends in general has to cope with their absence.
 */
const messageEnd = { messageId, endedAt: nonBlankText.optional(), durationMs: nonNegativeNumber.optional() };
/**
 * The finish repeats what the start said, `startedAt` included, so it can be read without the
 * start. `attemptId` ties the two together.
 */
const compaction = { ...runIds, attemptId: nonBlankText, triggerReason: CompactionTrigger, startedAt: nonBlankText };
/**
 * Common to the request for an answer and its resolution, which are matched by `waitingId`. A
 * given `version` starts at 1; 0 fails.
 */
const waiting = { waitingId: nonBlankText, toolCallId: toolCallId.optional(), version: positiveInteger.optional() };

/**
 * One step of a run. A run opens with RUN_STARTED and ends with RUN_FINISHED, RUN_ERROR or RUN_CANCELLED, or pauses
 * with WAITING_REQUESTED. TURN_FINALIZED, recommendations and some custom events come after that end.
 */
export const ChatRunEvent = taggedBy("type", [
  runEvent("RUN_STARTED", {
    ...runIds,
    agentId: nonBlankText,
    provider: nonBlankText,
    model: nonBlankText,
    sessionTitle: maybeText,
    sessionTitleSource: TitleSource.nullish(),
  }),
  runEvent("TEXT_MESSAGE_START", { messageId, role: z.literal("assistant"), startedAt: nonBlankText.optional() }),
  // `content` is the message's whole text, this `delta` included.
  runEvent("TEXT_MESSAGE_CONTENT", { messageId, delta: z.string(), content: z.string() }),
  runEvent("TEXT_MESSAGE_END", messageEnd),
  runEvent("REASONING_MESSAGE_START", {
    messageId,
    role: z.literal("reasoning"),
    parentMessageId: optionalText,
    model: optionalText,
    startedAt: nonBlankText.optional(),
  }),
  runEvent("REASONING_MESSAGE_CONTENT", { messageId, delta: z.string(), model: optionalText }),
  runEvent("REASONING_MESSAGE_END", { ...messageEnd, model: optionalText }),
  runEvent("TOOL_CALL_START", {
    toolCallId,
    toolCallName: nonBlankText,
    status: z.literal("running"),
    startedAt: nonBlankText,
    parentMessageId: optionalText,
  }),
  runEvent("TOOL_CALL_ARGS", { toolCallId, delta: z.string() }),
  runEvent("TOOL_CALL_END", {
    toolCallId,
    status: ToolCallOutcome,
    endedAt: nonBlankText,
    durationMs: nonNegativeNumber,
  }),
  runEvent("TOOL_CALL_RESULT", {
    messageId,
    toolCallId,
    content: z.string(),
    ok: z.boolean().optional(),
    displayContent: maybeText,
    presentation: ToolResultPresentation.optional(),
    role: z.literal("tool").optional(),
    artifacts: z.array(ChatArtifact).optional(),
  }),
  runEvent("RUN_FINISHED", {
    ...runIds,
    content: z.string(),
    provider: nonBlankText,
    model: nonBlankText,
    metadata: keepingRecord({ turnArtifacts: z.array(TurnArtifactRef).optional() }).optional(),
  }),
  runEvent("RUN_CANCELLED", {
    ...runIds,
    presentationDisposition: z.enum(["keep", "discard"]),
    userMessageId: nonBlankText.optional(),
  }),
  runEvent("RUN_ERROR", {
    ...runIds,
    message: nonBlankText,
    retryable: z.boolean(),
    errorType: textOrNull,
    errorCode: textOrNull,
    suggestion: textOrNull,
    metadata: anyFields.optional(),
  }),
  runEvent("TURN_FINALIZED", {
    turnId: nonBlankText,
    status: z.enum(["completed", "failed", "interrupted"]),
    endedAt: nonBlankText,
    /** What the turn has worked in all, without what it waited for: before a question, before a Retry and since. */
    durationMs: nonNegativeNumber.optional(),
    finalAssistantMessageId: nonBlankText.nullable(),
    artifacts: z.array(ChatArtifact),
    actionResultsQueryEnabled: z.boolean().optional(),
  }),
  runEvent("CONTEXT_COMPACTION_STARTED", compaction),
  runEvent("CONTEXT_COMPACTION_FINISHED", {
    ...compaction,
    status: CompactionOutcome,
    endedAt: nonBlankText,
    durationMs: nonNegativeNumber,
  }),
  runEvent("STREAM_DISCONNECTED", { streamEpoch: nonBlankText, resumeAfterSeq: nonNegativeInteger }),
  runEvent("STREAM_RESUMED", {
    streamEpoch: nonBlankText,
    recovery: z.enum(["replay", "snapshot"]),
    baselineSeq: nonNegativeInteger,
  }),
  runEvent("STREAM_FAILED", {
    streamEpoch: nonBlankText.optional(),
    reason: z.enum(["cursor-expired", "server-restarted", "recovery-unavailable"]),
  }),
  runEvent("SESSION_RECOMMENDATION_READY", { recommendations: z.array(RecommendationItem).length(3) }),
  runEvent("WAITING_REQUESTED", { runId: nonBlankText, ...waiting, cards: z.array(WaitingCard) }),
  runEvent("WAITING_RESOLVED", {
    ...waiting,
    resolution: WaitingResolution.optional(),
    answer: z.unknown().optional(),
    resolvedByRequestKind: z.enum(["clarification_response", "approval_response"]),
    resolvedAt: nonBlankText,
    previousTurnId: nonBlankText,
  }),
  runEvent("STATE_SNAPSHOT", { runId: nonBlankText, snapshot: AgentStateSnapshot }),
  runEvent("STATE_DELTA", { runId: nonBlankText, delta: z.array(StateDeltaOperation) }),
  runEvent("CUSTOM", { name: nonBlankText, value: z.unknown() }),
]);
export type ChatRunEvent = z.infer<typeof ChatRunEvent>;

/**
 * A union of the literal type names, which limits what ChatRunEventOf accepts to events that
 * exist.
 */
export type ChatRunEventType = ChatRunEvent["type"];
/**
 * Picks one member by its tag: for "TOOL_CALL_ARGS" it gives the event with `sessionId`,
 * `toolCallId` and `delta`.
 */
export type ChatRunEventOf<Type extends ChatRunEventType> = Extract<ChatRunEvent, { type: Type }>;

/** A run event as its maker writes it, before the stream adds the session. */
export type ChatRunEventBody = {
  /**
   * Omit is applied to one member at a time, and the lookup below joins the results into a union
   * again. Omit on the whole union would see just the keys that its members share, `type` and
   * `sessionId`, and so leave nothing but `type`.
   */
  [Type in ChatRunEventType]: Omit<ChatRunEventOf<Type>, "sessionId">;
}[ChatRunEventType];
