import { type ChatErrorMessage, type ChatEventMessage, isStreamControlEvent } from "@korvane/protocol";
import type { ChatRuntimeEvents } from "../registry/ChatRuntimeHandle.ts";
import type { ClientEvent } from "./ClientEvent.ts";
import { findRestoredCall, type RestoredSubAgentCall, SPAWN_AGENT } from "./restoredSubAgentCalls.ts";
import type { StreamPlace } from "./StreamPlace.ts";
import { type KnownToClient, synthesizeTextMessageStart, toAgUiEvents } from "./toAgUiEvents.ts";

/** What all subscriptions of one connection share. */
export interface ChatStream {
  events: Pick<ChatRuntimeEvents, "onChatEvent" | "onChatError" | "getRoutedEventHistory">;
  bootstrapEvents: readonly ChatEventMessage[];
  place: StreamPlace;
  known: KnownToClient;
  startedCallKeys: Set<string>;
  getRestoredSubAgentCalls(): readonly RestoredSubAgentCall[];
  /** The stream can't be trusted any more, and has stopped. */
  onResync(): void;
}

/**
 * Hands the client what it has missed, then the live events, in order and each once. Nothing waits in a queue, so a
 * subscription that ends loses nothing. Returns the function that ends it.
 */
export function streamChatEvents(stream: ChatStream, deliver: (event: ClientEvent) => void): () => void {
  let isStopped = false;
  function stop(): void {
    isStopped = true;
    for (const remove of listeners) remove();
  }
  function receive(envelope: ChatEventMessage): void {
    if (isStopped) return;
    const events = readEnvelope(stream, envelope);
    if (events === "lost") {
      stop();
      stream.onResync();
    } else {
      for (const event of events) deliver(event);
    }
  }
  function receiveRefusal({ requestId, sessionId, error }: ChatErrorMessage): void {
    console.warn("[chat-error] stream received", { requestId, sessionId, error });
    deliver({ type: "RUN_ERROR", message: error.message, refused: true });
  }

  const listeners = [stream.events.onChatEvent(receive), stream.events.onChatError(receiveRefusal)];
  for (const envelope of [...stream.bootstrapEvents, ...stream.events.getRoutedEventHistory()]) receive(envelope);
  return stop;
}

function readEnvelope(stream: ChatStream, envelope: ChatEventMessage): ClientEvent[] | "lost" {
  const { event, sessionId, requestId, turnId } = envelope;
  if (isStreamControlEvent(event)) {
    if (event.type === "STREAM_RESUMED") stream.place.resume(event);
    return event.type === "STREAM_FAILED" ? "lost" : [];
  }
  const place = stream.place.take(envelope);
  if (place !== "next") return place === "lost" ? "lost" : [];
  if (!turnId) {
    console.error("[agui-connection] received event without turnId", { type: event.type, sessionId, requestId });
  }
  if (event.type === "TEXT_MESSAGE_CONTENT" && !stream.known.messageIds.has(event.messageId)) return "lost";
  return [...missedSubAgentStart(stream, envelope), ...toAgUiEvents(envelope, stream.known)];
}

function missedSubAgentStart(stream: ChatStream, envelope: ChatEventMessage): ClientEvent[] {
  const { event, sessionId, turnId } = envelope;
  if (event.type !== "TOOL_CALL_START" && event.type !== "TOOL_CALL_END" && event.type !== "TOOL_CALL_RESULT")
    return [];
  const { toolCallId } = event;
  const key = JSON.stringify([sessionId, turnId, toolCallId]);
  if (event.type === "TOOL_CALL_START") stream.startedCallKeys.add(key);
  if (stream.startedCallKeys.has(key)) return [];

  const call = findRestoredCall(stream.getRestoredSubAgentCalls(), envelope, toolCallId);
  if (!call) return [];
  stream.startedCallKeys.add(key);
  const { messageId: parentMessageId, arguments: json } = call;
  return [
    ...synthesizeTextMessageStart(envelope, parentMessageId, stream.known),
    { type: "TOOL_CALL_START", toolCallId, toolCallName: SPAWN_AGENT, parentMessageId, arguments: json },
  ];
}
