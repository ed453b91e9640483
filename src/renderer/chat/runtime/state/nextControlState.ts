/*
 * Works out the control state that follows an envelope: status, send and stop flags, title and
 * last sequence number. Outside the two early returns, a flag comes from the envelope if it is
 * given there, else from the table of lifecycle events, else from what is held.
 */
import { type ChatRunEventType, type ChatSessionStatus, isTerminalSessionStatus } from "@korvane/protocol";
import type { ChatControlState } from "./ChatRuntimeState.ts";
import { type EventEnvelope, eventTimeOf } from "./EventEnvelope.ts";

export type RunFlags = Pick<ChatControlState, "sessionStatus" | "canSend" | "canStop" | "submitKind">;

export const runningFlags: RunFlags = {
  sessionStatus: "in_progress",
  canSend: false,
  canStop: true,
  submitKind: "none",
};

export function endedFlags(sessionStatus: ChatSessionStatus): RunFlags {
  return { sessionStatus, canSend: true, canStop: false, submitKind: "user_message" };
}

const lifecycleFlags: Partial<Record<ChatRunEventType, RunFlags>> = {
  RUN_STARTED: runningFlags,
  RUN_FINISHED: endedFlags("completed"),
  RUN_ERROR: endedFlags("failed"),
  RUN_CANCELLED: endedFlags("interrupted"),
};

export function nextControlState(control: ChatControlState, envelope: EventEnvelope): ChatControlState {
  const { event, seq } = envelope;
  // A child's news says nothing of the run of its parent.
  if (event.type === "CUSTOM" && event.name === "SUB_AGENT_STATUS") {
    // A child's event with seq 7 leaves a lastSeq of 9 alone, while seq 10 raises it.
    return { ...control, lastSeq: Math.max(control.lastSeq, seq) };
  }
  // RUN_STARTED has an entry in the table, so it gets past the check below and can set an ended
  // session running again.
  const lifecycle = lifecycleFlags[event.type];
  // A late event can't reopen a run that has ended.
  if (!lifecycle && isTerminalSessionStatus(control.sessionStatus)) return { ...control, lastSeq: seq };
  const usual = lifecycle ?? control;
  // Field by field, since this runs for every piece of text.
  const { sessionTitle, sessionTitleUpdatedAt, sessionTitleSource } = withStartTitle(control, envelope);
  // RUN_FINISHED in an envelope with canSend false gives a completed session that still can't
  // send.
  return {
    sessionTitle,
    sessionTitleUpdatedAt,
    sessionTitleSource,
    sessionStatus: envelope.sessionStatus ?? usual.sessionStatus,
    canSend: envelope.canSend ?? usual.canSend,
    canStop: envelope.canStop ?? usual.canStop,
    submitKind: envelope.submitKind ?? usual.submitKind,
    lastSeq: seq,
  };
}

function withStartTitle(control: ChatControlState, envelope: EventEnvelope): ChatControlState {
  // A title from a custom event outranks the one a run starts with.
  if (envelope.event.type !== "RUN_STARTED" || control.sessionTitleSource === "custom_event") return control;
  const { sessionTitle } = envelope.event;
  if (typeof sessionTitle !== "string" || !sessionTitle.trim()) return control;
  return { ...control, sessionTitle, sessionTitleUpdatedAt: eventTimeOf(envelope), sessionTitleSource: "run_started" };
}
