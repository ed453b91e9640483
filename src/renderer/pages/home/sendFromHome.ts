import { isSameContext } from "@korvane/protocol";
import { openChat } from "../../chat/openers/openChat.ts";
import type { ChatSendPayload } from "../../chat/runtime/requests/ChatSendPayload.ts";
import { getComposerDraftStore } from "../../chat/ui/composer/drafts/getComposerDraftStore.ts";
import { translate } from "../../i18n/i18n.ts";
import { acquireContextLease } from "../../shell/operations/contextLease.ts";
import type { SessionScope } from "../../shell/state/sessionScope.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { useAssistantPanelStore } from "../../workbench/assistant/useAssistantPanelStore.ts";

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
  if (releaseDrafts) whenQueueMoves(releaseDrafts);
}

/** While the message waits in the panel's queue it is in no draft, and a quit must wait for it. */
function whenQueueMoves(then: () => void): void {
  const queued = useAssistantPanelStore.getState().pendingInput;
  if (!queued) return void then();
  const stop = useAssistantPanelStore.subscribe(({ pendingInput }) => {
    if (pendingInput === queued) return;
    stop();
    then();
  });
}
