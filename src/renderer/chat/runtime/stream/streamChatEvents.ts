import { type ChatErrorMessage, type ChatEventMessage, isStreamControlEvent } from "@korvane/protocol";
import type { ChatRuntimeEvents } from "../registry/ChatRuntimeHandle.ts";
import type { StreamPlace } from "./StreamPlace.ts";

/** What all subscriptions of one connection share. */
export interface ChatStream {
  events: Pick<ChatRuntimeEvents, "onChatEvent" | "onChatError" | "getRoutedEventHistory">;
  bootstrapEvents: readonly ChatEventMessage[];
  place: StreamPlace;
  /** The stream can't be trusted any more, and has stopped. */
  onResync(): void;
}

export interface ChatFollower {
  /** False for what belongs to a message that it doesn't hold. */
  receive(envelope: ChatEventMessage): boolean;
  /** The request never had a run. */
  onRefused(refusal: ChatErrorMessage): void;
}

/**
 * Hands the client what it has missed, then the live events, in order and each once. Nothing waits in a queue, so a
 * subscription that ends loses nothing. Returns the function that ends it.
 */
export function streamChatEvents(stream: ChatStream, follower: ChatFollower): () => void {
  let isStopped = false;
  function stop(): void {
    isStopped = true;
    for (const remove of listeners) remove();
  }
  function receive(envelope: ChatEventMessage): void {
    if (isStopped || isInOrder(stream, envelope, follower)) return;
    stop();
    stream.onResync();
  }
  function receiveRefusal(refusal: ChatErrorMessage): void {
    const { requestId, sessionId, error } = refusal;
    console.warn("[chat-error] stream received", { requestId, sessionId, error });
    follower.onRefused(refusal);
  }

  const listeners = [stream.events.onChatEvent(receive), stream.events.onChatError(receiveRefusal)];
  for (const envelope of missedEvents(stream)) receive(envelope);
  return stop;
}

/** For a client that isn't shown yet. What can't be trusted is left for its subscription to find. */
export function catchUpWithEvents(stream: ChatStream, follower: ChatFollower): void {
  missedEvents(stream).every((envelope) => isInOrder(stream, envelope, follower));
}

function missedEvents({ bootstrapEvents, events }: ChatStream): ChatEventMessage[] {
  return [...bootstrapEvents, ...events.getRoutedEventHistory()];
}

function isInOrder({ place }: ChatStream, envelope: ChatEventMessage, follower: ChatFollower): boolean {
  const { event, sessionId, requestId, turnId } = envelope;
  if (isStreamControlEvent(event)) {
    if (event.type === "STREAM_RESUMED") place.resume(event);
    return event.type !== "STREAM_FAILED";
  }
  const standing = place.standingOf(envelope);
  if (standing !== "next") return standing === "old";
  if (!turnId) {
    console.error("[agui-connection] received event without turnId", { type: event.type, sessionId, requestId });
  }
  const isTaken = follower.receive(envelope);
  if (isTaken) place.moveOn(envelope);
  return isTaken;
}
