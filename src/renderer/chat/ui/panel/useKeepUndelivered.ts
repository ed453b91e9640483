import { isSameContext } from "@korvane/protocol";
import { useEffect, useState } from "react";
import { getSessionScope, type SessionScope } from "../../../shell/state/sessionScope.ts";
import { keepUnsentMessage } from "../../openers/unsentMessages.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import type { ChatSendPayload } from "../../runtime/requests/ChatSendPayload.ts";
import type { ChatSessionContext } from "../../runtime/session/useChatConnection.ts";
import { getComposerDraftStore } from "../composer/drafts/getComposerDraftStore.ts";
import { joinDrafts } from "./joinDrafts.ts";

/** A message that the agent has refused, or has never read because it died, doesn't end with its visit. */
export function useKeepUndelivered({ runtime, pendingRequestRef: outbox }: ChatSessionContext): void {
  const transport = useChatTransport();
  const [scope] = useState(getSessionScope);
  useEffect(
    () => () => {
      const { requestId, payload, refusal } = outbox.current ?? {};
      if (!payload?.clientMessageId || payload.requestKind) return;
      const { activeRequestId, sessionId, state } = runtime.getSnapshot();
      if (refusal) keepMessage(payload, sessionId, scope);
      if (refusal || activeRequestId !== requestId || state.hasReceivedAgUiEvent) return;

      // Its fate isn't known yet. The request's first event or its refusal tells, whoever is on screen then.
      const stops = [
        transport.onChatEvent((event) => event.requestId === requestId && stop()),
        transport.onChatError((error) => {
          if (error.requestId !== requestId) return;
          stop();
          keepMessage(payload, sessionId, scope);
        }),
      ];
      const stop = () => {
        for (const stopListening of stops) stopListening();
      };
    },
    [outbox, runtime, transport, scope],
  );
}

/** In front of its session's draft. That of a new session, which has none yet, goes into the next composer. */
function keepMessage(payload: ChatSendPayload, sessionId: string | null, scope: SessionScope | null): void {
  const drafts = getComposerDraftStore();
  if (!drafts || !scope || !sessionId) {
    keepUnsentMessage(scope, payload);
    return;
  }
  const key = `session:${sessionId}` as const;
  void drafts
    .load(scope, key)
    // What can't be read isn't overwritten either: the store holds the message back until it can be.
    .catch(() => null)
    .then((draft) => {
      // For a company that has been left nothing can be saved, and a draft that stays unsaved holds up every quit.
      if (isSameContext(scope, getSessionScope())) {
        drafts.stage(scope, key, joinDrafts(draft ? [payload, draft] : [payload]));
      }
    });
}
