import { isSameContext } from "@korvane/protocol";
import { useEffect, useRef, useState } from "react";
import { getSessionScope, type SessionScope } from "../../../shell/state/sessionScope.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import type { ChatRuntimeHandle } from "../../runtime/registry/ChatRuntimeHandle.ts";
import type { ChatSendPayload } from "../../runtime/requests/ChatSendPayload.ts";
import type { Outbox } from "../../runtime/requests/Outbox.ts";
import { keepUnsentMessage } from "../../runtime/requests/unsentMessages.ts";
import type { ChatSessionContext } from "../../runtime/session/useChatConnection.ts";
import type { ComposerDraftKey, MessageInFront } from "../composer/drafts/ComposerDraftStore.ts";
import { getComposerDraftStore } from "../composer/drafts/getComposerDraftStore.ts";
import type { VisitComposer } from "./useVisitComposer.ts";

/**
 * A message that the agent has refused, or has never read because it died, ends neither with its visit nor with the
 * page: while it is on screen, it is saved with the visit's draft.
 */
export function useKeepUndelivered(
  { runtime, pendingRequestRef: outbox }: ChatSessionContext,
  { draftKey, isFrozen }: Pick<VisitComposer, "draftKey" | "isFrozen">,
): void {
  const transport = useChatTransport();
  const [scope] = useState(getSessionScope);
  const saved = useRef<MessageInFront>(undefined);

  useEffect(() => {
    function update(): void {
      const { message, isRefused } = undeliveredIn(runtime, outbox) ?? {};
      // One that is on its way will arrive, unless the application is about to quit.
      const endangered = isRefused || isFrozen ? message : undefined;
      if (endangered === saved.current?.message || !isSameContext(scope, getSessionScope())) return;
      saved.current?.remove();
      saved.current = endangered && saveInFront(scope, draftKey, endangered);
    }
    const stops = [runtime.subscribe(update), runtime.events.onChatError(update)];
    update();
    return () => {
      for (const stop of stops) stop();
    };
  }, [runtime, outbox, scope, draftKey, isFrozen]);

  useEffect(
    () => () => {
      const { requestId, message, isRefused } = undeliveredIn(runtime, outbox) ?? {};
      if (!message) return;
      const { sessionId } = runtime.getSnapshot();
      const keep = () => keepMessage(message, scope, sessionId, saved.current);
      if (isRefused || saved.current) return keep();

      // Its fate isn't known yet. The request's first event or its refusal tells, whoever is on screen then.
      const stops = [
        transport.onChatEvent((event) => event.requestId === requestId && stop()),
        transport.onChatError((error) => {
          if (error.requestId !== requestId) return;
          stop();
          keep();
        }),
      ];
      const stop = () => {
        for (const stopListening of stops) stopListening();
      };
    },
    [outbox, runtime, transport, scope],
  );
}

/** The last message, unless the agent has been heard on it. Answers to cards and retries have no text of the user's. */
function undeliveredIn(runtime: ChatRuntimeHandle, { current }: Outbox) {
  const { requestId, payload: message, refusal } = current ?? {};
  if (!message?.clientMessageId || message.requestKind) return undefined;
  const { activeRequestId, state } = runtime.getSnapshot();
  const isUnheard = activeRequestId === requestId && !state.hasReceivedAgUiEvent;
  return refusal || isUnheard ? { requestId, message, isRefused: refusal !== undefined } : undefined;
}

function saveInFront(scope: SessionScope | null, draftKey: ComposerDraftKey, message: ChatSendPayload) {
  return scope ? getComposerDraftStore()?.keepInFront(scope, draftKey, message) : undefined;
}

/** In front of its session's draft. That of a new session, which has none yet, goes into the next composer. */
function keepMessage(
  message: ChatSendPayload,
  scope: SessionScope | null,
  sessionId: string | null,
  saved?: MessageInFront,
): void {
  // For a company that has been left nothing can be saved, and a draft that stays unsaved holds up every quit.
  if (!isSameContext(scope, getSessionScope())) return void saved?.leave().catch(() => {});
  const place = sessionId ? (saved ?? saveInFront(scope, `session:${sessionId}`, message)) : undefined;
  if (place) return void place.leave().catch(() => keepUnsentMessage(scope, message));
  saved?.remove();
  keepUnsentMessage(scope, message);
}
