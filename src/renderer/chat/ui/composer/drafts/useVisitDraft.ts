import { useState } from "react";
import { useObserveRequestSession } from "../../../runtime/useObserveRequestSession.ts";
import { type ComposerDraftKey, type DraftScope, draftKeyOf, newPendingKey } from "./ComposerDraftStore.ts";
import { getComposerDraftStore } from "./getComposerDraftStore.ts";
import { useComposerDraft } from "./useComposerDraft.ts";

/**
 * The draft of one visit to a chat; the caller is mounted anew for each. `sessionId` is the one the visit began with.
 * A new session writes under "new", from its first message on under a pending key, and then under its own. One that
 * begins with a message from elsewhere leaves what stands under "new" to the next one.
 */
export function useVisitDraft(
  sessionId: string | null | undefined,
  scope: DraftScope | null | undefined,
  beginsWithMessage = false,
) {
  const observeRequestSession = useObserveRequestSession();
  const [pendingKey, setPendingKey] = useState(() => (beginsWithMessage ? newPendingKey() : undefined));
  const draftKey: ComposerDraftKey = pendingKey ?? draftKeyOf(sessionId);
  const { claimPendingKey, ...draft } = useComposerDraft(draftKey, scope);

  /** For a session that is gone, and with it whoever would ask for its draft. A new session takes up a pending one. */
  function outliveSession(): ComposerDraftKey {
    const key = newPendingKey();
    claimPendingKey(key);
    setPendingKey(key);
    return key;
  }

  /** Call it right after each message that went out without a session id: a refused one is followed by another. */
  function followRequest(requestId: string): void {
    const store = getComposerDraftStore();
    if (sessionId || !store || !scope) return;
    const key = pendingKey ?? newPendingKey();
    claimPendingKey(key);
    setPendingKey(key);

    // This goes on when the visit has ended.
    let release: (() => void) | undefined;
    observeRequestSession(requestId, ({ sessionId: newId, active }) => {
      const earlier = release;
      release = active || newId ? store.retainPending(scope, key) : undefined;
      earlier?.();
      // After a failure the draft stays under its pending key, from where a new session takes it up.
      if (newId) void store.associate(scope, key, `session:${newId}`).then(release, release);
    });
  }

  return { ...draft, draftKey, followRequest, outliveSession };
}
