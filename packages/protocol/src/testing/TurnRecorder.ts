/*
 * Builds a list of chat event messages for tests by playing an agent's run step by step, with
 * times that come from the number of envelopes so far instead of a clock. Step methods such as
 * think or callTool turn one action into its event bodies and pass them to emit, which numbers
 * each event, moves the session status on and derives the flags from it. The steps share the ids
 * of the current run, which start replaces, and return the recorder so that they chain. finish,
 * fail and cancel close a turn through finalize.
 */
import type { ChatArtifact } from "../chat/chatFiles.ts";
import { assistantMessageIdOf, finalMessageIdOf, userMessageIdOf } from "../chat/chatIds.ts";
import { type ChatSessionStatus, type ChatTurnMode, isActiveSessionStatus } from "../chat/chatStates.ts";
import type { KnownCustomEvent } from "../chat/customEvents.ts";
import type { ChatRunEvent, ChatRunEventBody, ChatRunEventOf, ChatRunEventType } from "../chat/runEvents.ts";
import type { WaitingCard } from "../chat/waitings.ts";
import type { ChatEventMessage } from "../port/ChatEventMessage.ts";
import { isStreamControlEvent } from "../port/streamPosition.ts";
import { REQUEST_ID, SESSION_ID, START_TIME, STREAM_EPOCH, TURN_ID } from "./builders.ts";

/**
 * The gap between two neighbouring envelopes, and the unit of the durations below.
 */
const STEP_MS = 100;

/** Writes a session's envelopes as the agent would: numbered, timed, and with the session's flags after each event. */
export class TurnRecorder {
  /**
   * The live list: a caller that holds it sees what later calls add. Its length is also the clock,
   * so removing entries would turn time back.
   */
  readonly envelopes: ChatEventMessage[] = [];
  private seq = 0;
  private status: ChatSessionStatus = "in_progress";
  /**
   * Valid before any start, so a single event can be emitted without a RUN_STARTED before it, as
   * makeEnvelope does.
   */
  private run: { requestId: string; turnId: string; mode: ChatTurnMode } = {
    requestId: REQUEST_ID,
    turnId: TURN_ID,
    mode: "default",
  };

  constructor(
    readonly sessionId = SESSION_ID,
    readonly streamEpoch = STREAM_EPOCH,
  ) {}

  /** The time of the next event. */
  get now(): string {
    // After three envelopes this is 300 ms past START_TIME. Reading it moves nothing on; only a
    // new envelope does.
    return new Date(Date.parse(START_TIME) + this.envelopes.length * STEP_MS).toISOString();
  }

  /**
   * A stream control event takes time but no number: it gets no eventId and repeats the seq of the
   * event before it, or 1 when there is none.
   */
  emit(body: ChatRunEventBody): this {
    // Read before the push, so a body built with this.now just before the call has the same time
    // as its envelope.
    const { sessionId, streamEpoch, now } = this;
    const event = { ...body, sessionId };
    const isDurable = !isStreamControlEvent(event);
    if (isDurable) this.seq += 1;
    // Set before the flags are worked out, so the envelope shows the session as it is after its
    // own event. Types that statusAfter doesn't list leave the status alone.
    this.status = statusAfter(event) ?? this.status;
    const isActive = isActiveSessionStatus(this.status);
    const submitKindWhileActive = this.status === "waiting" ? "clarification_response" : "none";
    this.envelopes.push({
      type: "chat-event",
      ...this.run,
      logicalTurnId: this.run.turnId,
      sessionId,
      streamEpoch,
      ...(isDurable ? { eventId: `${sessionId}:${streamEpoch}:${this.seq}` } : {}),
      seq: Math.max(this.seq, 1),
      timestamp: now,
      sessionStatus: this.status,
      sessionUpdatedAt: now,
      readonly: false,
      canSend: !isActive,
      canStop: isActive,
      submitKind: isActive ? submitKindWhileActive : "user_message",
      event,
    });
    return this;
  }

  /** What isn't given stays as in the run before, so a run that answers a waiting goes on in the same turn. */
  start(run: { requestId?: string; turnId?: string; mode?: ChatTurnMode } = {}): this {
    this.run = { ...this.run, ...run };
    return this.emit({ type: "RUN_STARTED", ...this.runIds, agentId: "agent-1", provider: "scripted", model: "auto" });
  }

  think(text: string): this {
    // The number of the last durable event goes into the id, so a later thought in the same turn
    // gets an id of its own. With seq at 4 it is "turn-1:reasoning:4".
    const messageId = `${this.run.turnId}:reasoning:${this.seq}`;
    const parentMessageId = assistantMessageIdOf(this.run.turnId);
    return this.emit({
      type: "REASONING_MESSAGE_START",
      messageId,
      role: "reasoning",
      parentMessageId,
      startedAt: this.now,
    })
      .emit({ type: "REASONING_MESSAGE_CONTENT", messageId, delta: text })
      .emit({ type: "REASONING_MESSAGE_END", messageId, endedAt: this.now, durationMs: 2 * STEP_MS });
  }

  /** Streams the text word by word. */
  say(text: string, messageId = finalMessageIdOf(this.run.turnId)): this {
    // The default id is the one that finalize names as the final answer. Other text in a turn that
    // finishes needs its own messageId, or both share one.
    this.emit({ type: "TEXT_MESSAGE_START", messageId, role: "assistant", startedAt: this.now });
    let content = "";
    // Splits after each whitespace character and keeps it, so the deltas join to the exact text:
    // "Orders rose" gives "Orders " and "rose". An empty text still gives one empty delta.
    for (const delta of text.split(/(?<=\s)/)) {
      content += delta;
      this.emit({ type: "TEXT_MESSAGE_CONTENT", messageId, delta, content });
    }
    return this.emit({ type: "TEXT_MESSAGE_END", messageId, endedAt: this.now });
  }

  callTool(toolCallId: string, toolCallName: string, args: object): this {
    const parentMessageId = assistantMessageIdOf(this.run.turnId);
    return this.emit({
      type: "TOOL_CALL_START",
      toolCallId,
      toolCallName,
      status: "running",
      startedAt: this.now,
      parentMessageId,
    }).emit({ type: "TOOL_CALL_ARGS", toolCallId, delta: JSON.stringify(args) });
  }

  endTool(toolCallId: string, output: { ok: boolean; [field: string]: unknown }): this {
    const { ok } = output;
    const messageId = assistantMessageIdOf(this.run.turnId);
    return this.emit({
      type: "TOOL_CALL_END",
      toolCallId,
      status: ok ? "succeeded" : "failed",
      endedAt: this.now,
      durationMs: STEP_MS,
    }).emit({ type: "TOOL_CALL_RESULT", messageId, toolCallId, content: JSON.stringify(output), ok, role: "tool" });
  }

  custom(event: KnownCustomEvent): this {
    return this.emit({ type: "CUSTOM", ...event });
  }

  wait(waitingId: string, cards: WaitingCard[], toolCallId?: string): this {
    return this.emit({
      type: "WAITING_REQUESTED",
      runId: this.runIds.runId,
      waitingId,
      version: 1,
      cards,
      ...(toolCallId ? { toolCallId } : {}),
    });
  }

  /**
   * Leaves the status as it is, so start comes first: the new run is what takes the session from
   * "waiting" back to "in_progress".
   */
  resolve(waitingId: string, resolvedByRequestKind: ChatRunEventOf<"WAITING_RESOLVED">["resolvedByRequestKind"]): this {
    return this.emit({
      type: "WAITING_RESOLVED",
      waitingId,
      version: 1,
      resolution: "answered",
      resolvedByRequestKind,
      resolvedAt: this.now,
      previousTurnId: this.run.turnId,
    });
  }

  /** Streams the last answer, ends the run and closes the turn. */
  finish(answer: string, artifacts: ChatArtifact[] = []): this {
    return this.say(answer)
      .emit({ type: "RUN_FINISHED", ...this.runIds, content: answer, provider: "scripted", model: "auto" })
      .finalize("completed", artifacts);
  }

  fail(message: string, errorCode = "MODEL_ERROR"): this {
    return this.emit({
      type: "RUN_ERROR",
      ...this.runIds,
      message,
      retryable: true,
      errorType: "model",
      errorCode,
      suggestion: null,
    }).finalize("failed");
  }

  cancel(): this {
    const userMessageId = userMessageIdOf(this.run.requestId);
    return this.emit({
      type: "RUN_CANCELLED",
      ...this.runIds,
      presentationDisposition: "keep",
      userMessageId,
    }).finalize("interrupted");
  }

  get runIds() {
    return { runId: `run:${this.run.requestId}`, threadId: this.sessionId };
  }

  private finalize(status: ChatRunEventOf<"TURN_FINALIZED">["status"], artifacts: ChatArtifact[] = []): this {
    const { turnId } = this.run;
    // Only a completed turn names a final message, even if text was streamed before a failure or a
    // cancel.
    const finalAssistantMessageId = status === "completed" ? finalMessageIdOf(turnId) : null;
    return this.emit({ type: "TURN_FINALIZED", turnId, status, endedAt: this.now, finalAssistantMessageId, artifacts });
  }
}

/** One envelope of a running turn. */
export function makeEnvelope(body: ChatRunEventBody, fields: Partial<ChatEventMessage> = {}): ChatEventMessage {
  // The session and epoch go in through the recorder, because they are also part of the event
  // itself.
  const [envelope] = new TurnRecorder(fields.sessionId, fields.streamEpoch).emit(body).envelopes;
  // Without an id of its own, the durable key follows whatever `seq` the caller gives.
  const { eventId: _, ...unnumbered } = envelope as ChatEventMessage;
  // The fields go over the finished envelope and nothing is derived again: a sessionStatus given
  // alone leaves canSend, canStop and submitKind as the body made them.
  return { ...unnumbered, ...fields };
}

/**
 * TURN_FINALIZED isn't listed, so the closing event keeps the status that RUN_FINISHED, RUN_ERROR
 * or RUN_CANCELLED has just set.
 */
function statusAfter({ type }: ChatRunEvent): ChatSessionStatus | undefined {
  const statuses: Partial<Record<ChatRunEventType, ChatSessionStatus>> = {
    RUN_STARTED: "in_progress",
    WAITING_REQUESTED: "waiting",
    RUN_FINISHED: "completed",
    RUN_ERROR: "failed",
    RUN_CANCELLED: "interrupted",
  };
  return statuses[type];
}
