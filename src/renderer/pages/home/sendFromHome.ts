import { isSameContext } from "@korvane/protocol";
import { openChat } from "../../chat/openers/openChat.ts";
import type { ChatSendPayload } from "../../chat/runtime/requests/ChatSendPayload.ts";
import { getComposerDraftStore } from "../../chat/ui/composer/drafts/getComposerDraftStore.ts";
import { translate } from "../../i18n/i18n.ts";
import { acquireContextLease } from "../../shell/operations/contextLease.ts";
import type { SessionScope } from "../../shell/state/sessionScope.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { useAssistantPanelStore } from "../../workbench/assistant/useAssistantPanelStore.ts";

/** Shorter than the main process waits for the drafts. */
const LONGEST_HOLD_MS = 5000;

/** Starts a new session with what was written for `scope`. A failure is told and thrown, so the composer keeps it all. */
export function sendFromHome(payload: ChatSendPayload, scope: SessionScope | null): void {
  let releaseDrafts: (() => void) | undefined;
  try {
    releaseDrafts = getComposerDraftStore()?.beginInjectedDispatch();
    const contextLease = acquireContextLease();
    if (!contextLease || !isSameContext(contextLease, scope)) {
      throw Object.assign(new Error("Chat context changed during navigation"), { code: "CHAT_CONTEXT_CHANGED" });
    }
    openChat({ newSession: true, payload, contextLease });
  } catch (error) {
    releaseDrafts?.();
    toast.warning(translate("somethingWentWrong"));
    throw error;
  }
  if (releaseDrafts) whenSessionBegins(releaseDrafts);
}

/**
 * Until the agent has named the session the message is stored nowhere, and a quit must wait for it. One that doesn't go
 * out has meanwhile been given to a draft.
 */
function whenSessionBegins(then: () => void): void {
  const visitKey = useAssistantPanelStore.getState().newSessionKey;
  const timer = setTimeout(end, LONGEST_HOLD_MS);
  const stop = useAssistantPanelStore.subscribe(({ newSessionKey, resolvedNewSessionId }) => {
    if (newSessionKey === visitKey && resolvedNewSessionId) end();
  });

  function end(): void {
    clearTimeout(timer);
    stop();
    then();
  }
}
