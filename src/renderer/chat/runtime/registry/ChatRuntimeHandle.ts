import type {
  ChatCancelResult,
  ChatErrorMessage,
  ChatEventMessage,
  ChatSnapshotResult,
  WaitingAnswer,
} from "@korvane/protocol";
import type { ChatRuntimeState, TurnFinalization } from "../state/ChatRuntimeState.ts";
import type { ExecutionTimer } from "../state/executionTimer.ts";
import type { SessionDetailSource, SessionStanding } from "../state/reconcileSessionDetail.ts";

/** Adds a listener, and returns the function that removes it. */
export type Listen<Message> = (listener: (message: Message) => void) => () => void;

export type SnapshotPosition = Pick<ChatSnapshotResult, "streamEpoch" | "atSeq" | "asOf">;

/** A new object only after a change, so compare by identity. */
export type ChatRuntimeSnapshot = Readonly<{
  /** The first request that the runtime was made for or claimed. */
  requestId: string | null;
  activeRequestId: string | null;
  /** The active request, while a stop of it waits for its answer. */
  cancelRequestedRequestId: string | null;
  sessionId: string | null;
  state: ChatRuntimeState;
}>;

/** What a view may do with a session's runtime. None of it needs `this`. */
export type ChatRuntimeHandle = Readonly<{
  getSnapshot(): ChatRuntimeSnapshot;
  subscribe: Listen<ChatRuntimeSnapshot>;
  /** Give the snapshot's position with its detail: one that is as new as the last event holds over the events. */
  applySessionDetail(detail: SessionStanding, source: SessionDetailSource, position: SnapshotPosition): void;
  /** For a snapshot that shows the end of a run whose last events were missed. */
  recoverTerminalSnapshot(
    detail: SessionStanding,
    atSeq: number,
    executionByTurnId: ReadonlyMap<string, ExecutionTimer>,
    finalizationsByTurnId: ReadonlyMap<string, TurnFinalization>,
  ): void;
  /** Call it before sending: the session shows as running at once, and the request's events find this runtime. */
  claimPendingRequest(requestId: string): string;
  /** Undoes a claim when sending failed, unless the agent has been heard on that request. */
  releasePendingRequest(requestId: string): void;
  /** Lets go of a draft that never claimed a request. */
  releaseUnclaimedDraft(): void;
  markCancelRequested(requestId: string): void;
  /** Ends the run here, without waiting for the agent's word. */
  interruptActiveRequest(requestId: string): void;
  setStopHandler(handler: (() => void) | null): void;
  /** False when there is no stop handler. */
  stop(): boolean;
  dismissWaiting(waitingId: string, answers?: readonly WaitingAnswer[]): void;
  events: ChatRuntimeEvents;
}>;

/**
 * A listener is called after the state has taken the message. The histories, oldest first, are for late listeners;
 * a piece of text has only its `delta` there.
 */
export type ChatRuntimeEvents = Readonly<{
  onChatEvent: Listen<ChatEventMessage>;
  onChatError: Listen<ChatErrorMessage>;
  onCancelResult: Listen<ChatCancelResult>;
  getRoutedEventHistory(): ChatEventMessage[];
  getToolEventHistory(): ChatEventMessage[];
}>;
