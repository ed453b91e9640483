import type { ChatEventMessage } from "@korvane/protocol";
import type { ChatRuntimeHandle } from "../registry/ChatRuntimeHandle.ts";
import { buildChatRequest } from "../requests/buildChatRequest.ts";
import type { PendingChatRequest } from "../requests/ChatSendPayload.ts";
import type { ChatTransport } from "../transport/ChatTransport.ts";
import { StreamPlace } from "./StreamPlace.ts";
import { type ChatFollower, type ChatStream, catchUpWithEvents, streamChatEvents } from "./streamChatEvents.ts";

/** Between one runtime and one chat client. */
export interface ChatConnection {
  /** Hands over what has come since the snapshot, and no more. */
  catchUp(follower: ChatFollower): void;
  /** In place of the subscription before it. Returns the function that ends it. */
  subscribe(follower: ChatFollower): () => void;
  /** `onEnd` hears that the request's run is over or waits. Returns the function that stops asking. */
  send(request: PendingChatRequest, onEnd: () => void): () => void;
}

export interface ChatConnectionOptions {
  /** Live events are expected after this. */
  cursor?: { streamEpoch: string; afterSeq: number };
  bootstrapEvents?: readonly ChatEventMessage[];
  onResync?(): void;
}

export function createChatConnection(
  { runtime, sendRequest }: { runtime: ChatRuntimeHandle; sendRequest: ChatTransport["sendRequest"] },
  getSessionId: () => string | null,
  options: ChatConnectionOptions = {},
): ChatConnection {
  const stream: ChatStream = {
    events: runtime.events,
    bootstrapEvents: options.bootstrapEvents ?? [],
    place: new StreamPlace(options.cursor, runtime.events.getRoutedEventHistory()),
    onResync: options.onResync ?? (() => {}),
  };
  let unsubscribe: (() => void) | undefined;

  return {
    catchUp: (follower) => catchUpWithEvents(stream, follower),
    subscribe(follower) {
      unsubscribe?.();
      unsubscribe = streamChatEvents(stream, follower);
      return unsubscribe;
    },
    send(pending, onEnd) {
      const sessionId = getSessionId();
      const request = buildChatRequest({ ...pending, sessionId });
      logSend(sessionId, pending);
      const stopWatching = watchRun(runtime, pending.requestId, onEnd);
      sendRequest(request);
      return stopWatching;
    },
  };
}

/** Asks the runtime, not the subscription: a run may end before that has begun, or after it was cut off. */
function watchRun(runtime: ChatRuntimeHandle, requestId: string, onEnd: () => void): () => void {
  const stop = runtime.subscribe(({ activeRequestId, state }) => {
    if (activeRequestId === requestId && state.control.sessionStatus !== "waiting") return;
    stop();
    onEnd();
  });
  return stop;
}

function logSend(sessionId: string | null, { requestId, payload }: PendingChatRequest): void {
  const { requestKind = "user_message", modelRef, modelDisplayName, requestedMode, regenerateFromTurnId } = payload;
  console.info("[chat-request] send", {
    sessionId,
    requestId,
    requestKind,
    modelRef,
    modelDisplayName,
    requestedMode,
    ...(requestKind === "regenerate" && { regenerateFromTurnId }),
    textLength: payload.text.length,
    referenceCount: payload.references?.length ?? 0,
    requestedSkillCount: payload.requestedSkills?.length ?? 0,
    fileCount: payload.data.context?.files?.length ?? 0,
    hasBiDashboard: payload.biDashboard !== undefined,
  });
}
