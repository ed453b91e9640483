import { delay } from "es-toolkit";
import { createStore } from "zustand";
import { backoffMs } from "#shared/backoffMs.ts";
import type { ChatSendPayload } from "../../../runtime/requests/ChatSendPayload.ts";
import {
  assertPendingKey,
  type ComposerDraftKey,
  type ComposerDraftStore,
  type DraftScope,
} from "./ComposerDraftStore.ts";
import { legacyIncompleteDrafts } from "./composerDraftCodec.ts";
import { DRAFT_RETRY_BACKOFF } from "./DraftSlot.ts";

export interface DraftPlace {
  store: ComposerDraftStore;
  scope: DraftScope;
}

/** Ties one composer to its key. Without a place, nothing is loaded or saved. */
export class DraftBinding {
  /** The stored draft, from its arrival until the first edit. */
  readonly loaded = createStore<ChatSendPayload | undefined>(() => undefined);
  /** Until the first try at loading has ended. Content put in before that would keep the stored draft out. */
  readonly isLoading = createStore(() => true);
  /** It couldn't be saved once more, as when it is too long, and would be gone with this page. */
  readonly isUnsaved = createStore(() => false);
  /** Loaded or reported; null once the composer was emptied. */
  #latest: ChatSendPayload | null | undefined;

  constructor(
    private readonly place: DraftPlace | undefined,
    public activeKey: ComposerDraftKey,
  ) {
    // After an agent restart somebody may be typing already. A draft that came later than the first letter would be lost.
    const known = place?.store.known(place.scope, activeKey);
    if (!known) return;
    this.#latest = known;
    this.loaded.setState(known, true);
  }

  readonly onDraftChange = (draft: ChatSendPayload | null | undefined): void => {
    if (draft && this.#latest && legacyIncompleteDrafts.has(this.#latest)) legacyIncompleteDrafts.add(draft);
    this.#latest = draft ?? null;
    if (!draft) this.isUnsaved.setState(false);
    this.loaded.setState(undefined, true);
    this.place?.store.stage(this.place.scope, this.activeKey, this.#latest);
  };

  /** What the composer holds is from now on the draft of this key. */
  readonly claimPendingKey = (pendingKey: ComposerDraftKey): void => {
    assertPendingKey(pendingKey);
    const formerKey = this.activeKey;
    this.activeKey = pendingKey;
    if (!this.place || !this.#latest || formerKey === pendingKey) return;
    const { store, scope } = this.place;
    store.stage(scope, pendingKey, this.#latest);
    store.stage(scope, formerKey, null);
  };

  /** Loads the draft and keeps trying what fails. Returns the function that stops, and saves what is left. */
  open(): () => void {
    if (!this.place) return () => {};
    const { place } = this;
    const closing = new AbortController();
    let isRetrying = false;
    const retryIfNeeded = async () => {
      if (isRetrying || !place.store.hasError(place.scope, this.activeKey)) return;
      isRetrying = true;
      await this.#retry(place, closing.signal);
      isRetrying = false;
    };
    const stopListening = place.store.subscribe(() => {
      this.#showGivenBack(place);
      if (!place.store.hasError(place.scope, this.activeKey)) this.isUnsaved.setState(false);
      void retryIfNeeded();
    });
    void retryIfNeeded();
    // Failures of loading and saving come back through `hasError`.
    this.#load(place, closing.signal)
      .catch(() => {})
      .then(() => this.isLoading.setState(false));
    return () => {
      closing.abort();
      stopListening();
      place.store.flush(place.scope, this.activeKey).catch(() => {});
    };
  }

  async #load({ store, scope }: DraftPlace, signal: AbortSignal): Promise<void> {
    const stored = await store.load(scope, this.activeKey);
    if (stored) this.#show(stored, signal);
    if (this.activeKey === "new") await store.recoverPending(scope);
  }

  #showGivenBack({ store, scope }: DraftPlace): void {
    const draft = store.givenBack(scope, this.activeKey);
    if (!draft || draft === this.#latest) return;
    this.#latest = draft;
    this.loaded.setState(draft, true);
  }

  async #retry({ store, scope }: DraftPlace, signal: AbortSignal): Promise<void> {
    for (let attempt = 0; !signal.aborted && store.hasError(scope, this.activeKey); attempt++) {
      try {
        await delay(backoffMs(attempt, DRAFT_RETRY_BACKOFF), { signal });
        const stored = await store.retry(scope, this.activeKey);
        if (stored) this.#show(stored, signal);
      } catch {
        if (!signal.aborted) this.isUnsaved.setState(Boolean(this.#latest));
      }
    }
  }

  /** Never over what the user has written meanwhile. */
  #show(draft: ChatSendPayload, signal: AbortSignal): boolean {
    if (signal.aborted || this.#latest !== undefined) return false;
    this.#latest = draft;
    this.loaded.setState(draft, true);
    return true;
  }
}
