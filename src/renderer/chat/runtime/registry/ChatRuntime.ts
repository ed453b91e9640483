/*
 * Holds the live state of one chat session and tells listeners about each change. Events, errors
 * and cancel results come in through the receive methods; state changes are folded by a reducer
 * and published as a new snapshot before the message itself is emitted. Views act through the
 * frozen handle, which claims a request before it is sent and can undo that claim. While a claim
 * is pending, a second state without it is kept up to date, so that undoing loses nothing that
 * happened meanwhile.
 */
import {
  type ChatCancelResult,
  type ChatErrorMessage,
  type ChatEventMessage,
  type ChatRunEvent,
  durableEventKey,
  isTerminalSessionStatus,
} from "@korvane/protocol";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { type ChatRuntimeState, initialChatRuntimeState } from "../state/ChatRuntimeState.ts";
import { type ChatRuntimeAction, chatRuntimeReducer } from "../state/chatRuntimeReducer.ts";
import { isRunEnd } from "../state/EventEnvelope.ts";
import {
  type EndedSnapshot,
  recoverEndedTurn,
  type SessionDetailSource,
  type SessionStanding,
} from "../state/reconcileSessionDetail.ts";
import type {
  ChatRuntimeEvents,
  ChatRuntimeHandle,
  ChatRuntimeSnapshot,
  SnapshotPosition,
} from "./ChatRuntimeHandle.ts";
import { logModelRetry } from "./chatEventLog.ts";
import { RecentItems } from "./RecentItems.ts";

export interface RuntimeSurroundings {
  log: Logger;
  now(): number;
  onListenerError(error: unknown): void;
  /** Has the request's messages routed to the runtime. False when they already go to another. */
  aliasRequest(runtime: ChatRuntime, requestId: string): boolean;
}

interface Claim {
  requestId: string;
  /** How the session would stand without the claim: what happens meanwhile is folded into this, too. */
  without: { state: ChatRuntimeState; activeRequestId: string | null };
}

/**
 * Bounds the duplicate check and both histories, each on its own.
 */
const REMEMBERED_EVENTS = 2000;
const PASSIVE_CUSTOM_EVENTS = ["plan-review-updated", "action-approval-updated", "SUB_AGENT_STATUS"];

/** One session's state and requests. Only the registry holds it; views get its `handle`. */
export class ChatRuntime {
  /**
   * Built before the other fields are set. That works because its functions read them only when
   * called.
   */
  readonly handle = this.createHandle();
  /**
   * Snapshots copy this, so an assignment from outside reaches views only with the next publish.
   */
  sessionId: string | null;
  private requestId: string | null;
  private activeRequestId: string | null;
  private cancelRequestedRequestId: string | null = null;
  /**
   * Requests that have ended or were refused. A late event of one of these doesn't make it active
   * again; only a new claim takes an id out.
   */
  private readonly terminalRequestIds = new Set<string>();
  /** Until the agent is heard on the request. */
  private pendingClaim: Claim | null = null;
  private lastEvent: ChatEventMessage | undefined;
  private released = false;
  private stopHandler: (() => void) | null = null;
  private snapshot: ChatRuntimeSnapshot;

  private readonly seenKeys = new Set<string>();
  private readonly seenKeysInOrder = new RecentItems<string>(REMEMBERED_EVENTS);
  private readonly routedEventHistory = new RecentItems<ChatEventMessage>(REMEMBERED_EVENTS);
  private readonly toolEventHistory = new RecentItems<ChatEventMessage>(REMEMBERED_EVENTS);

  private readonly listeners = this.createListeners<ChatRuntimeSnapshot>();
  private readonly eventListeners = this.createListeners<ChatEventMessage>();
  private readonly errorListeners = this.createListeners<ChatErrorMessage>();
  private readonly cancelResultListeners = this.createListeners<ChatCancelResult>();

  constructor(
    private readonly surroundings: RuntimeSurroundings,
    { requestId, sessionId }: { requestId?: string; sessionId?: string },
  ) {
    this.requestId = requestId ?? null;
    this.activeRequestId = this.requestId;
    this.sessionId = sessionId ?? null;
    // Comes last, since the snapshot copies the ids set above.
    this.snapshot = this.snapshotOf(initialChatRuntimeState);
  }

  hasEnded(requestId: string): boolean {
    return this.terminalRequestIds.has(requestId);
  }

  /** False for an event that nobody is to hear of: a duplicate, or approval cards that were asked for before. */
  receiveEvent(envelope: ChatEventMessage): boolean {
    // Checked before anything is folded, or a repeated event would change the state twice.
    if (this.isDuplicate(envelope)) return false;
    const { event, requestId } = envelope;
    const state = this.reduce({ type: "CHAT_EVENT", msg: envelope });
    logModelRetry(this.surroundings.log, envelope, this.state.modelRetry, state.modelRetry);
    // The same state object back means that the reducer took nothing from the event. Returning
    // here also leaves a pending claim undecided.
    if (event.type === "WAITING_REQUESTED" && state === this.state) return false;

    // The agent has now been heard on this request, so undoClaim can no longer roll it back. A
    // claim of another request stays pending.
    this.finalizeClaim(requestId);
    this.lastEvent = envelope;
    this.routedEventHistory.add(withoutWholeText(envelope));
    // Tool events get a buffer of their own as well, so the many text pieces of a long answer
    // can't push them out.
    if (event.type.startsWith("TOOL_CALL_")) this.toolEventHistory.add(envelope);
    // A window that has missed a run's end still hears what follows it: the turn's end, the title.
    const isRunning = !isTerminalSessionStatus(state.control.sessionStatus);
    // The active id is assigned directly below, not through activate, which would clear the mark
    // of a requested stop with every further event of the run.
    if (isRunEnd(event)) this.endRequest(requestId);
    else if (isRunning && !this.hasEnded(requestId) && !isPassive(event)) this.activeRequestId = requestId;
    // Published before the event is emitted, so that an event listener already reads the new
    // state.
    this.publish(state);
    this.eventListeners.emit(envelope);
    return true;
  }

  /** News of the connection: no request's, and not kept for late listeners. */
  receiveStreamControl(envelope: ChatEventMessage): void {
    // Neither lastEvent nor the seen keys are touched, so this doesn't shift the position that
    // snapshots are compared with.
    this.dispatch({ type: "CHAT_EVENT", msg: envelope });
    this.eventListeners.emit(envelope);
  }

  receiveError(refusal: ChatErrorMessage): void {
    const { message, retryable, code } = refusal.error;
    if (code === "SESSION_BUSY") {
      // The run that is in the way goes on.
      this.undoClaim(refusal.requestId);
      // Must follow undoClaim: markTerminal drops the pending claim, and then there would be
      // nothing left to restore.
      this.markTerminal(refusal.requestId);
    } else {
      // This publishes nothing itself, so the cleared request and the error reach views in one
      // snapshot.
      this.endRequest(refusal.requestId);
      this.dispatch({ type: "CHAT_ERROR", error: { message, retryable, errorCode: code } });
    }
    this.errorListeners.emit(refusal);
  }

  /** An accepted stop changes nothing yet: the run's own RUN_CANCELLED ends it. */
  receiveCancelResult(result: ChatCancelResult): void {
    this.cancelResultListeners.emit(result);
    // A refusal matters only for the request whose stop is still waiting for an answer.
    if (result.accepted || this.cancelRequestedRequestId !== result.requestId) return;
    const { requestId } = result;
    if (this.pendingClaim?.requestId === requestId) {
      // The agent has never got this one, so no event will end it.
      const error = { code: "AGENT_NOT_READY", message: "The agent did not get this message", retryable: true };
      this.receiveError({ type: "chat-error", requestId, error });
    } else {
      // The agent refused to stop a run that it knows. Only the mark goes; the run stays active.
      this.cancelRequestedRequestId = null;
      this.publish(this.state);
    }
  }

  private createHandle(): ChatRuntimeHandle {
    return Object.freeze<ChatRuntimeHandle>({
      getSnapshot: () => this.snapshot,
      subscribe: (listener) => this.listeners.add(listener),
      applySessionDetail: (detail, source, position) => this.applyDetail(detail, source, position),
      recoverTerminalSnapshot: (detail, atSeq, executionByTurnId, finalizationsByTurnId) =>
        this.recover({ detail, atSeq, executionByTurnId, finalizationsByTurnId }),
      claimPendingRequest: (requestId) => this.claim(requestId),
      releasePendingRequest: (requestId) => this.undoClaim(requestId),
      releaseUnclaimedDraft: () => this.releaseDraft(),
      markCancelRequested: (requestId) => this.markCancelRequested(requestId),
      interruptActiveRequest: (requestId) => this.interrupt(requestId),
      setStopHandler: (handler) => {
        this.stopHandler = handler;
      },
      stop: () => this.stop(),
      dismissWaiting: (waitingId, answers) => {
        if (waitingId) this.dispatch({ type: "DISMISS_WAITING", waitingId, answers });
      },
      events: Object.freeze<ChatRuntimeEvents>({
        onChatEvent: (listener) => this.eventListeners.add(listener),
        onChatError: (listener) => this.errorListeners.add(listener),
        onCancelResult: (listener) => this.cancelResultListeners.add(listener),
        getRoutedEventHistory: () => this.routedEventHistory.oldestFirst(),
        getToolEventHistory: () => this.toolEventHistory.oldestFirst(),
      }),
    });
  }

  private claim(requestId: string): string {
    if (this.released) throw new Error("cannot claim a released draft runtime");
    if (!requestId) throw new Error("requestId is required to claim a chat runtime");
    // Asked before any field changes, so a claim that throws leaves the runtime as it was.
    if (!this.surroundings.aliasRequest(this, requestId)) {
      throw new Error(`request ${requestId} belongs to a different chat runtime`);
    }
    this.requestId ??= requestId;
    // A refused request may be sent again.
    this.terminalRequestIds.delete(requestId);
    // Taken before the claim is folded in, because undoClaim publishes exactly this state, plus
    // whatever was folded into it since.
    const without = { state: this.state, activeRequestId: this.activeRequestId };
    const claimed = this.reduce({ type: "REQUEST_CLAIMED" });
    // Replaces an earlier pending claim, which can then no longer be undone.
    this.pendingClaim = { requestId, without };
    this.activate(requestId);
    this.publish(claimed);
    return requestId;
  }

  private undoClaim(requestId: string): void {
    const claim = this.pendingClaim;
    // Does nothing once the agent has been heard, or when another request holds the claim.
    if (claim?.requestId !== requestId) return;
    this.pendingClaim = null;
    const { state, activeRequestId: before } = claim.without;
    // A runtime made for r1 has r1 active even before it claims it. Undoing that claim must not
    // bring r1 back, so the active request becomes null. If r0 was active before, r0 returns.
    if (this.activeRequestId === requestId) this.activate(before === requestId ? null : before);
    this.publish(state);
  }

  private finalizeClaim(requestId: string): void {
    if (this.pendingClaim?.requestId === requestId) this.pendingClaim = null;
  }

  private releaseDraft(): void {
    // A runtime that has a request or a session is no draft and keeps its listeners. For a
    // released one, a later claim throws.
    if (this.requestId || this.sessionId) return;
    this.released = true;
    this.listeners.clear();
    this.eventListeners.clear();
    this.errorListeners.clear();
  }

  private markCancelRequested(requestId: string): void {
    // A stop may come too late, when its request has ended or another is active.
    if (requestId !== this.activeRequestId) return;
    this.cancelRequestedRequestId = requestId;
    // The state is the same, but the mark is part of the snapshot, so views need a new one.
    this.publish(this.state);
  }

  private interrupt(requestId: string): void {
    if (requestId !== this.activeRequestId) return;
    // Also marks the request as ended, so that events still on their way don't show it as active
    // again.
    this.endRequest(requestId);
    this.dispatch({ type: "LOCAL_REQUEST_INTERRUPTED" });
  }

  private stop(): boolean {
    const handler = this.stopHandler;
    handler?.();
    return handler !== null;
  }

  private applyDetail(detail: SessionStanding, source: SessionDetailSource, position: SnapshotPosition): void {
    const isCurrent = this.isCurrent(position);
    // An outdated snapshot, or one read while a claim is pending, must not clear the active
    // request. The detail is dispatched either way, and the reducer learns whether it is current.
    if (isCurrent && isTerminalSessionStatus(detail.status)) this.activate(null);
    this.dispatch({ type: "APPLY_SESSION_DETAIL", detail, source, isCurrent });
  }

  /** No snapshot knows of a claim. Numbers of different epochs can't be compared, so there the agent's clock decides. */
  private isCurrent({ streamEpoch, atSeq, asOf }: SnapshotPosition): boolean {
    const last = this.lastEvent;
    if (this.pendingClaim || !last) return !this.pendingClaim;
    // With the last event at 40 in the same epoch, a snapshot at 40 is current and one at 39 is
    // not. Across epochs it must be strictly later, and a date that can't be parsed compares as
    // false.
    return last.streamEpoch === streamEpoch ? atSeq >= last.seq : Date.parse(asOf) > Date.parse(last.timestamp);
  }

  private recover(snapshot: EndedSnapshot): void {
    // With lastSeq at 40, a snapshot at 40 brings nothing new; 41 is the first that can show a
    // missed end.
    if (!isTerminalSessionStatus(snapshot.detail.status) || snapshot.atSeq <= this.state.control.lastSeq) return;
    if (this.activeRequestId) this.markTerminal(this.activeRequestId);
    const state = recoverEndedTurn(this.state, snapshot, this.surroundings.now());
    if (state === this.state) return;
    this.activate(null);
    this.publish(state);
  }

  private endRequest(requestId: string): void {
    this.markTerminal(requestId);
    this.activate(null);
  }

  private markTerminal(requestId: string): void {
    this.terminalRequestIds.add(requestId);
    this.finalizeClaim(requestId);
  }

  /**
   * The stop mark belongs to the request that was active, so it goes with it. Nothing is published
   * here: the caller has to do that.
   */
  private activate(requestId: string | null): void {
    this.activeRequestId = requestId;
    this.cancelRequestedRequestId = null;
  }

  /** Remembers the event as well. */
  private isDuplicate(envelope: ChatEventMessage): boolean {
    const key = durableEventKey(envelope);
    // An event without a durable key can't be recognised again, so it passes each time.
    if (key === null) return false;
    if (this.seenKeys.has(key)) return true;
    this.seenKeys.add(key);
    const forgotten = this.seenKeysInOrder.add(key);
    // Keeps the set as small as the buffer: the 2001st key pushes out the first, which would then
    // count as new again.
    if (forgotten !== undefined) this.seenKeys.delete(forgotten);
    return false;
  }

  /**
   * The state lives only in the snapshot, so it changes through publish alone.
   */
  private get state(): ChatRuntimeState {
    return this.snapshot.state;
  }

  private reduce(action: ChatRuntimeAction): ChatRuntimeState {
    const now = this.surroundings.now();
    const without = this.pendingClaim?.without;
    // Folds the action into the state without the claim too, with the same time. The claim itself
    // is left out, or undoing it would change nothing.
    if (without && action.type !== "REQUEST_CLAIMED") without.state = chatRuntimeReducer(without.state, action, now);
    // Only returned, not stored: the caller compares it with the old state if need be, and
    // publishes it.
    return chatRuntimeReducer(this.state, action, now);
  }

  private dispatch(action: ChatRuntimeAction): void {
    this.publish(this.reduce(action));
  }

  private publish(state: ChatRuntimeState): void {
    // A new object even when the state is the same, since the ids beside it may have changed.
    this.snapshot = this.snapshotOf(state);
    this.listeners.emit(this.snapshot);
  }

  /** The state isn't copied: a view redraws only for the fields whose identity has changed. */
  private snapshotOf(state: ChatRuntimeState): ChatRuntimeSnapshot {
    const { requestId, activeRequestId, cancelRequestedRequestId, sessionId } = this;
    return { requestId, activeRequestId, cancelRequestedRequestId, sessionId, state };
  }

  private createListeners<Message>(): ListenerSet<[Message]> {
    return new ListenerSet((error) => this.surroundings.onListenerError(error));
  }
}

/** Each piece repeats all the text before it: kept, a long answer would take megabytes. */
function withoutWholeText(envelope: ChatEventMessage): ChatEventMessage {
  const { event } = envelope;
  // Copies the envelope, because the same one still goes to the event listeners with its full
  // text.
  return event.type === "TEXT_MESSAGE_CONTENT" ? { ...envelope, event: { ...event, content: "" } } : envelope;
}

/** These may come long after their run, and don't mean that it is going on. */
function isPassive(event: ChatRunEvent): boolean {
  if (event.type === "CUSTOM") return PASSIVE_CUSTOM_EVENTS.includes(event.name);
  return event.type === "SESSION_RECOMMENDATION_READY";
}
