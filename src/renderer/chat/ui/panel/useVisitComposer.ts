/*
 * Joins the separate hooks for draft, model, mode and authorization into the one object that a
 * visit's composer works with. Input queued in the assistant panel's store is looked at once, at
 * the beginning, and decides how the draft, the mode and the authorization start. The session id
 * may be null at first and arrive later, while the id the visit began with goes on choosing the
 * draft. Submitting feeds back into this state: it ties a new session's draft to its request and
 * records the model used.
 */
import { useEffect, useState } from "react";
import { translate } from "../../../i18n/i18n.ts";
import { useReadyScope, useSessionScope } from "../../../shell/state/sessionScope.ts";
import { useAssistantPanelStore } from "../../../workbench/assistant/useAssistantPanelStore.ts";
import { pendingInputOf } from "../../openers/PendingInput.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import type { ChatSendPayload } from "../../runtime/requests/ChatSendPayload.ts";
import { useAuthorizationPreference } from "../composer/authorization/useAuthorizationPreference.ts";
import { useVisitDraft } from "../composer/drafts/useVisitDraft.ts";
import { useModelSelection } from "../composer/models/useModelSelection.ts";
import { useRequestedMode } from "./useRequestedMode.ts";

export type VisitComposer = ReturnType<typeof useVisitComposer>;

interface Visit {
  visitKey: number;
  /** Null for a visit that began as a new session. */
  firstSessionId: string | null;
  sessionId: string | null;
}

/** What a visit's next message is made with: draft, model, mode and authorization. */
export function useVisitComposer({ visitKey, firstSessionId, sessionId }: Visit) {
  const transport = useChatTransport();
  const scope = useSessionScope();
  const servedScope = useReadyScope();
  // A session goes by its id, a new one by its visit: with visitKey 7 the key is "new-session:7",
  // so two new sessions in a row don't share one.
  const scopeKey = sessionId ?? `new-session:${visitKey}`;
  // The initializer reads the store once and doesn't subscribe, so the input stays known to this
  // visit even after the store has moved on. Input that isn't to be sent at once counts as none.
  const [queued] = useState(() => {
    const input = pendingInputOf(useAssistantPanelStore.getState());
    return input?.dispatch === "send" ? input.payload : undefined;
  });
  const draft = useVisitDraft(firstSessionId, scope, !firstSessionId && queued !== undefined);

  /** With a new id, the same words are shown once more. */
  const [notice, setNotice] = useState<{ id: number; message: string } | null>(null);
  // The time serves as the id, so that a repeated message still makes a new notice.
  const notify = (message: string) => setNotice({ id: Date.now(), message });
  const warnOfSwitch = () => notify(translate("modelSwitchWarning"));
  // Null while no scope is served. As a string it compares by value, so a new scope object with
  // the same two ids changes nothing.
  const storeScope = servedScope && JSON.stringify([servedScope.accountId, servedScope.companyId]);
  const model = useModelSelection(transport, sessionId, scopeKey, warnOfSwitch, notify, storeScope);
  useStudioModelSync(model.selectedModelRef);

  const authorization = useAuthorizationPreference(transport, sessionId, scopeKey, queued?.authorizationPreference);

  return {
    // A message from elsewhere that isn't to be planned has nothing to do with what was being written.
    ...useRequestedMode(sessionId, !firstSessionId && (!queued || queued.requestedMode === "plan")),
    model,
    notice,
    closeNotice: () => setNotice(null),
    authorization,
    isAuthorizationPending: authorization.pending || (authorization.supported && !authorization.ready),
    isEditable: scope !== null && !draft.isFrozen,
    /** While the agent is away, one can go on writing. */
    isAgentReady: servedScope !== null,
    isFrozen: draft.isFrozen,
    isDraftLoaded: scope !== null && !draft.isLoading,
    draftKey: draft.draftKey,
    outliveSession: draft.outliveSession,
    storedDraft: draft.draft,
    isUnsaved: draft.isUnsaved,
    onDraftChange: draft.onDraftChange,
    onMessageSubmitted(_payload: ChatSendPayload, requestId?: string) {
      if (!sessionId) {
        useAssistantPanelStore.getState().markNewSessionSubmitted(visitKey);
        // Without a request id there is nothing for the draft to follow, but the visit is marked
        // as submitted all the same.
        if (requestId) draft.followRequest(requestId);
      }
      model.setLastTurnModelRef(model.selectedModelRef);
    },
  };
}

/**
 * Passes the selected model on whenever it changes. Where the window offers no such API, the
 * optional chain ends early and the catch is skipped with it; a failed sync leaves a warning in
 * the console and the selection as it was.
 */
function useStudioModelSync(modelRef: string | null | undefined): void {
  useEffect(() => {
    if (!modelRef) return;
    window.agentAPI?.studio
      ?.syncModel(modelRef)
      .catch((error) => console.warn("[studio-model] failed to sync selected model", error));
  }, [modelRef]);
}
