import type { AppContext } from "@korvane/protocol";
import { once } from "es-toolkit";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { DraftAssociation } from "#shared/localData/storedEntries.ts";
import type { ChatSendPayload } from "../../../runtime/requests/ChatSendPayload.ts";
import type { ComposerDraftCodec } from "./composerDraftCodec.ts";
import { type DraftApi, DraftSlot } from "./DraftSlot.ts";

/** "pending:" keys a new session between its first message and the arrival of its id. */
export type ComposerDraftKey = "new" | "home" | `session:${string}` | `pending:${string}`;
export type DraftScope = AppContext;

export interface MessageInFront {
  message: ChatSendPayload;
  remove(): void;
  /** From now on it is a part of the draft. */
  leave(): void;
}

/**
 * All that is written and that the agent doesn't have: what stands in the page's composers, and each message that it
 * hasn't taken. It is saved behind the typing.
 */
export class ComposerDraftStore {
  readonly #slots = new Map<string, DraftSlot>();
  readonly #listeners = new ListenerSet();
  /** `flushAll` waits for these. */
  readonly #openWork = new Set<Promise<void>>();
  #freezeCount = 0;

  constructor(
    private readonly api: DraftApi,
    private readonly codec: ComposerDraftCodec,
    /** For a company that has been left nothing can be saved, and a draft that stays unsaved holds up every quit. */
    private readonly isActive: (scope: DraftScope) => boolean,
  ) {}

  readonly subscribe = (listener: () => void) => this.#listeners.add(listener);

  readonly isFrozen = () => this.#freezeCount > 0;

  stage(scope: DraftScope, key: ComposerDraftKey, draft: ChatSendPayload | null): void {
    this.#current(scope, key).stage(draft);
  }

  async load(scope: DraftScope, key: ComposerDraftKey): Promise<ChatSendPayload | null> {
    const { association } = this.#current(scope, key);
    // Whether the move worked is its caller's concern.
    if (association) await association.catch(() => {});
    return this.#current(scope, key).load();
  }

  /** What `load` would give, if the page has it already. */
  known(scope: DraftScope, key: ComposerDraftKey): ChatSendPayload | null {
    return this.#current(scope, key).known;
  }

  async flush(scope: DraftScope, key: ComposerDraftKey): Promise<void> {
    await this.#current(scope, key).flush();
    // The key may have been moved meanwhile, with its unsaved change.
    await this.#current(scope, key).flush();
  }

  /** Reads the key again if its load had failed, and gives that draft; then writes it. */
  retry(scope: DraftScope, key: ComposerDraftKey): Promise<ChatSendPayload | null> {
    return this.#current(scope, key).retry();
  }

  hasError(scope: DraftScope, key: ComposerDraftKey): boolean {
    return this.#current(scope, key).hasError;
  }

  /**
   * For a message that no longer stands anywhere: it goes in front of the key's draft. A composer that is open shows it,
   * after the present step: a message that has just been sent is still to be cleared from it.
   */
  giveBack(scope: DraftScope, key: ComposerDraftKey, message: ChatSendPayload): void {
    if (!this.isActive(scope)) return;
    const arrival = this.#current(scope, key).giveBack(message);
    // Nothing is written over a draft that can't be read. The next new session takes the message up instead.
    const keepApart = () => this.isActive(scope) && this.stage(scope, newPendingKey(), message);
    this.#holdQuit(arrival.catch(keepApart));
  }

  /** For a pending draft whose visit has ended. */
  moveDraft(scope: DraftScope, from: ComposerDraftKey, to: ComposerDraftKey): void {
    // Else a new session that begins meanwhile would take it up, too.
    const release = this.retainPending(scope, from);
    // Among these may be a message on its way into that draft.
    const earlierWork = Promise.all(this.#openWork);
    const move = async () => {
      await earlierWork;
      const draft = await this.load(scope, from);
      if (!draft || !this.isActive(scope)) return;
      this.giveBack(scope, to, draft);
      this.stage(scope, from, null);
    };
    this.#holdQuit(
      move()
        .catch(() => {})
        .finally(release),
    );
  }

  /** What `giveBack` has made of the key's draft, until a composer changes it. */
  givenBack(scope: DraftScope, key: ComposerDraftKey): ChatSendPayload | null {
    return this.#current(scope, key).givenBack;
  }

  /** For a message that stands in the thread: it is saved in front of the key's draft, and composers don't get it. */
  keepInFront(scope: DraftScope, key: ComposerDraftKey, message: ChatSendPayload): MessageInFront {
    const slot = this.#current(scope, key);
    let state: "coming" | "there" | "gone" = "coming";
    const arrival = slot.load().then((draft) => {
      if (state === "gone") return;
      slot.putInFront(message, draft);
      state = "there";
    });
    this.#holdQuit(arrival.catch(() => {}));
    return {
      message,
      remove() {
        if (state === "there") slot.takeFromFront(false);
        state = "gone";
      },
      leave: () => {
        if (state === "there") slot.takeFromFront(true);
        else if (state === "coming") this.giveBack(scope, key, message);
        state = "gone";
      },
    };
  }

  async flushAll(): Promise<void> {
    const busySlots = () => [...this.#slots.values()].filter((slot) => slot.hasUnsavedChange || slot.association);
    while (this.#openWork.size > 0 || busySlots().length > 0) {
      await Promise.all(this.#openWork);
      const outcomes = await Promise.allSettled(busySlots().map((slot) => slot.flush()));
      const failure = outcomes.find((outcome) => outcome.status === "rejected");
      if (failure) throw failure.reason;
    }
  }

  /** Moves a new session's draft to the session's own key. In a conflict both keys keep what they have. */
  async associate(scope: DraftScope, pendingKey: ComposerDraftKey, sessionKey: ComposerDraftKey) {
    const [pending, session] = [this.#slot(scope, pendingKey), this.#slot(scope, sessionKey)];
    if (pending.association) return pending.association;
    if (pending.movedTo === session) return "moved";
    if (session.association) throw new Error("Draft association already in progress");

    const association = this.#move(pending, session).finally(() => {
      for (const slot of [pending, session]) {
        slot.association = undefined;
        // A failure shows in `hasError`.
        slot.write().catch(() => {});
      }
      this.#listeners.emit();
    });
    pending.association = association;
    session.association = association;
    return association;
  }

  /** Composers are read-only until every holder has called its release. */
  freeze(): () => void {
    if (++this.#freezeCount === 1) this.#listeners.emit();
    return once(() => {
      if (--this.#freezeCount === 0) this.#listeners.emit();
    });
  }

  /** Makes `flushAll` wait, until the release is called, for a message that is being handed to a chat. */
  beginInjectedDispatch(): () => void {
    if (this.isFrozen()) throw Object.assign(new Error("Drafts are frozen"), { code: "DRAFTS_FROZEN" });
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#openWork.add(promise);
    return () => {
      this.#openWork.delete(promise);
      resolve();
    };
  }

  /** Marks a pending key as belonging to a request that still runs. */
  retainPending(scope: DraftScope, pendingKey: ComposerDraftKey): () => void {
    assertPendingKey(pendingKey);
    const slot = this.#slot(scope, pendingKey);
    const count = (step: number) => {
      slot.retainCount += step;
      this.#listeners.emit();
    };
    count(1);
    return once(() => count(-1));
  }

  isPendingInUse(scope: DraftScope, key: string, ignoreFrozen = false): boolean {
    return (this.isFrozen() && !ignoreFrozen) || this.#slot(scope, key).isInUse;
  }

  /**
   * After a crash or a refused first message, no composer asks for that pending key again. The latest such draft goes
   * in front of the one for a new session.
   */
  async recoverPending(scope: DraftScope): Promise<void> {
    // What the visit before has left may still be on its way.
    await Promise.allSettled([...this.#slots.values()].map((slot) => slot.flush()));
    const stray = (await this.api.listPending({ scope })).find(({ draftKey }) => !this.isPendingInUse(scope, draftKey));
    const draft = stray && (await this.#slot(scope, stray.draftKey).load());
    if (!draft) return;
    await this.#slot(scope, "new").giveBack(draft);
    await this.flush(scope, "new");
    await this.api.discardPending({ scope, draftKey: stray.draftKey, revision: stray.revision });
  }

  #holdQuit(work: Promise<unknown>): void {
    const held = work.then(() => void this.#openWork.delete(held));
    this.#openWork.add(held);
  }

  async #move(pending: DraftSlot, session: DraftSlot): Promise<DraftAssociation> {
    await pending.write();
    await session.write();
    const stored = await this.api.load(pending.address);
    const { scope, draftKey: pendingKey } = pending.address;
    const result = await this.api.associate({ scope, pendingKey, sessionKey: session.address.draftKey });
    if (result === "conflict" || (result === "missing" && (await this.api.load(session.address)))) return "conflict";
    if (!session.hasUnsavedChange) {
      pending.moveTo(session);
      return result;
    }

    // Somebody typed into the session's own composer meanwhile, and that will overwrite what has just been moved.
    if (stored && !pending.hasUnsavedChange) pending.stage(this.codec.decode(stored));
    session.handOff = pending;
    await pending.write();
    session.handOff = undefined;
    return "conflict";
  }

  #current(scope: DraftScope, key: ComposerDraftKey): DraftSlot {
    const slot = this.#slot(scope, key);
    return slot.movedTo ?? slot;
  }

  #slot({ accountId, companyId }: DraftScope, draftKey: string): DraftSlot {
    const id = JSON.stringify([accountId, companyId, draftKey]);
    const address = { scope: { accountId, companyId }, draftKey };
    const slot = this.#slots.get(id) ?? new DraftSlot(address, this.api, this.codec, () => this.#listeners.emit());
    this.#slots.set(id, slot);
    return slot;
  }
}

/** A session that has no id yet leaves its words to the next new one. */
export const draftKeyOf = (sessionId?: string | null): ComposerDraftKey => (sessionId ? `session:${sessionId}` : "new");

export const newPendingKey = (): ComposerDraftKey => `pending:${crypto.randomUUID()}`;

export function assertPendingKey(key: ComposerDraftKey): void {
  if (!key.startsWith("pending:")) throw new Error("Invalid pending draft key");
}
