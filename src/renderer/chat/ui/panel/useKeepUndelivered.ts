import { type ChatErrorMessage, isSameContext } from "@korvane/protocol";
import { useEffect, useRef, useState } from "react";
import { getSessionScope } from "../../../shell/state/sessionScope.ts";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import { shownSessionId, useAssistantPanelStore } from "../../../workbench/assistant/useAssistantPanelStore.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import type { ChatRuntimeHandle } from "../../runtime/registry/ChatRuntimeHandle.ts";
import type { Outbox } from "../../runtime/requests/Outbox.ts";
import type { ChatSessionContext } from "../../runtime/session/useChatConnection.ts";
import { hearFate } from "../../runtime/transport/hearFate.ts";
import { type ComposerDraftKey, draftKeyOf, type MessageInFront } from "../composer/drafts/ComposerDraftStore.ts";
import { getComposerDraftStore } from "../composer/drafts/getComposerDraftStore.ts";
import type { VisitComposer } from "./useVisitComposer.ts";

/**
 * A message that the agent has refused, or has never read because it died, ends neither with its visit nor with the
 * page: the drafts have it too. While it is in the thread it is saved with the visit's own, and then it goes into that.
 */
export function useKeepUndelivered(
  { runtime, pendingRequestRef: outbox }: ChatSessionContext,
  { draftKey, isFrozen, outliveSession }: Pick<VisitComposer, "draftKey" | "isFrozen" | "outliveSession">,
): void {
  const transport = useChatTransport();
  const [scope] = useState(getSessionScope);
  const saved = useRef<MessageInFront>(undefined);
  /** Of the draft, once the session is gone. */
  const keyWithoutSession = useRef<ComposerDraftKey>(undefined);
  const outlive = useLatest(outliveSession);

  useEffect(() => {
    const drafts = scope ? getComposerDraftStore() : undefined;
    if (!scope || !drafts) return;
    const update = () => {
      const { message, isRefused } = undeliveredIn(runtime, outbox) ?? {};
      // One that is on its way will arrive, unless the application is about to quit.
      const endangered = isRefused || isFrozen ? message : undefined;
      if (endangered === saved.current?.message || !isSameContext(scope, getSessionScope())) return;
      saved.current?.remove();
      if (isSessionGone(outbox.current?.refusal)) keyWithoutSession.current ??= outlive.current();
      saved.current = endangered && drafts.keepInFront(scope, keyWithoutSession.current ?? draftKey, endangered);
    };
    const stops = [
      runtime.subscribe(update),
      runtime.events.onChatError(update),
      outbox.onWithdrawn((message) => drafts.giveBack(scope, draftKey, message)),
    ];
    update();
    return () => {
      for (const stop of stops) stop();
    };
  }, [runtime, outbox, scope, draftKey, isFrozen, outlive]);

  useEffect(
    () => () => {
      saved.current?.leave();
      const draftKey = draftKeyOf(runtime.getSnapshot().sessionId);
      if (scope && keyWithoutSession.current) {
        getComposerDraftStore()?.moveDraft(scope, keyWithoutSession.current, keyOnShowBut(draftKey));
      }
      const { requestId, message } = undeliveredIn(runtime, outbox) ?? {};
      if (saved.current || !message || !requestId || !scope) return;

      hearFate(transport, requestId, {
        onRefused(error) {
          const key = isSessionGone(error) ? keyOnShowBut(draftKey) : draftKey;
          getComposerDraftStore()?.giveBack(scope, key, message);
        },
      });
    },
    [outbox, runtime, transport, scope],
  );
}

/** It was deleted elsewhere, so nobody can open its draft again. */
const isSessionGone = (refusal?: ChatErrorMessage["error"]) => refusal?.code === "SESSION_NOT_FOUND";

/** Of the composer on show. When that is the lost session's own, a new session takes the words up. */
function keyOnShowBut(lostKey: ComposerDraftKey): ComposerDraftKey {
  const key = draftKeyOf(shownSessionId(useAssistantPanelStore.getState()));
  return key === lostKey ? "new" : key;
}

/** The last message, unless the agent has been heard on it. Answers to cards and retries have no text of the user's. */
function undeliveredIn(runtime: ChatRuntimeHandle, { current }: Outbox) {
  const { requestId, payload: message, refusal } = current ?? {};
  if (!message?.clientMessageId || message.requestKind) return undefined;
  const { activeRequestId, state } = runtime.getSnapshot();
  const isUnheard = activeRequestId === requestId && !state.hasReceivedAgUiEvent;
  return refusal || isUnheard ? { requestId, message, isRefused: refusal !== undefined } : undefined;
}
