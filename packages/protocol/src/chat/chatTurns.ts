/*
 * Shapes for a turn at two levels of detail. SnapshotTurn is the brief entry in a session's
 * snapshot, where even the status may be absent; ChatTurnReplay holds the turn with its messages,
 * steps, tool calls and state changes, and requires a status. The smaller records are the entries
 * of the replay's lists.
 */
import { nonBlankText, nonNegativeNumber, strictRecord, textOrNull } from "../checkKit.ts";
import * as z from "../z.ts";
import { StepStatus } from "./agentState.ts";
import { ChatError } from "./ChatError.ts";
import { ChatMessage } from "./chatMessages.ts";
import { ChatRequestKind, ChatTurnMode, ChatTurnStatus } from "./chatStates.ts";
import { ModelOption } from "./ModelOption.ts";
import { WaitingRequest } from "./waitings.ts";

/** A turn as a session's snapshot lists it. */
export const SnapshotTurn = strictRecord({
  turnId: nonBlankText,
  logicalTurnId: nonBlankText,
  mode: ChatTurnMode.optional(),
  status: ChatTurnStatus.optional(),
  startedAt: nonBlankText.optional(),
  endedAt: nonBlankText.nullish(),
  finalAssistantMessageId: nonBlankText.nullable(),
  durationMs: nonNegativeNumber.nullish(),
  actionResultsQueryEnabled: z.boolean().optional(),
});
export type SnapshotTurn = z.infer<typeof SnapshotTurn>;

/**
 * A step can be listed before it begins, as "pending" with a null `startedAt`.
 */
export const TurnStep = strictRecord({
  stepId: nonBlankText,
  title: nonBlankText,
  status: StepStatus,
  startedAt: textOrNull,
  endedAt: textOrNull,
});
export type TurnStep = z.infer<typeof TurnStep>;

/**
 * There is no "running" here, unlike in ToolCallPart, so a call fits only once it has an outcome.
 * The words differ too: success is "completed" here but "succeeded" in ToolCallOutcome, so a
 * status has to be translated between the two.
 */
export const TurnToolCall = strictRecord({
  toolCallId: nonBlankText,
  toolName: nonBlankText,
  input: z.unknown().optional(),
  output: z.unknown().optional(),
  status: z.enum(["completed", "failed", "cancelled"]),
  startedAt: nonBlankText,
  endedAt: textOrNull,
  durationMs: nonNegativeNumber.nullish(),
});
export type TurnToolCall = z.infer<typeof TurnToolCall>;

/**
 * `from` and `to` are free text, not ChatTurnStatus, so names outside that list pass as well.
 */
export const TurnStateTransition = strictRecord({ from: nonBlankText, to: nonBlankText, at: nonBlankText });
export type TurnStateTransition = z.infer<typeof TurnStateTransition>;

/** One turn in full. */
export const ChatTurnReplay = strictRecord({
  sessionId: nonBlankText,
  turnId: nonBlankText,
  mode: ChatTurnMode.optional(),
  requestKind: ChatRequestKind,
  status: ChatTurnStatus,
  startedAt: nonBlankText,
  endedAt: textOrNull,
  finalAssistantMessageId: nonBlankText.nullable(),
  waiting: WaitingRequest.nullable(),
  messages: z.array(ChatMessage),
  steps: z.array(TurnStep),
  toolCalls: z.array(TurnToolCall),
  stateTransitions: z.array(TurnStateTransition),
  errorInfo: ChatError.nullable(),
  model: ModelOption.nullable(),
});
export type ChatTurnReplay = z.infer<typeof ChatTurnReplay>;
