import { useEffect, useState, useSyncExternalStore } from "react";
import { useStore } from "zustand";
import type { ComposerDraftKey, DraftScope } from "./ComposerDraftStore.ts";
import { DraftBinding } from "./DraftBinding.ts";
import { getComposerDraftStore } from "./getComposerDraftStore.ts";

const WITHOUT_STORE = { subscribe: () => () => {}, isFrozen: () => false };

/** A composer's stored draft, and the way to store its changes. Mount the caller anew whenever the composer is. */
export function useComposerDraft(draftKey: ComposerDraftKey, scope: DraftScope | null | undefined) {
  const store = getComposerDraftStore();
  const bind = () => new DraftBinding(store && scope ? { store, scope } : undefined, draftKey);
  const owner = JSON.stringify([scope?.accountId, scope?.companyId]);
  const [held, setHeld] = useState(() => ({ owner, draftKey, binding: bind() }));
  let { binding } = held;
  if (held.owner !== owner || held.draftKey !== draftKey) {
    // Going over to the pending key that it has claimed, the composer keeps what it holds.
    if (held.owner !== owner || binding.activeKey !== draftKey) binding = bind();
    setHeld({ owner, draftKey, binding });
  }
  useEffect(() => binding.open(), [binding]);

  const { subscribe, isFrozen } = store ?? WITHOUT_STORE;
  return {
    draft: useStore(binding.loaded),
    isLoading: useStore(binding.isLoading) && Boolean(store && scope),
    isUnsaved: useStore(binding.isUnsaved),
    onDraftChange: binding.onDraftChange,
    claimPendingKey: binding.claimPendingKey,
    isFrozen: useSyncExternalStore(subscribe, isFrozen),
  };
}
