import type { AppContext } from "@korvane/protocol";
import { compact } from "es-toolkit";
import { backoffMs } from "#shared/backoffMs.ts";
import type { ChatComposerDraft } from "#shared/localData/chatComposerDraft.ts";
import type { DraftAssociation } from "#shared/localData/storedEntries.ts";
import type { ChatSendPayload } from "../../../runtime/requests/ChatSendPayload.ts";
import type { ComposerDraftCodec } from "./composerDraftCodec.ts";
import { joinDrafts } from "./joinDrafts.ts";

export type DraftApi = Pick<
  Window["chatComposerDraftAPI"],
  "load" | "save" | "clear" | "associate" | "inspectUnreadable" | "backupUnreadable" | "listPending" | "discardPending"
>;

export interface DraftAddress {
  scope: AppContext;
  draftKey: string;
}

interface UnsavedChange {
  draft: ChatSendPayload | null;
  /** It holds words that no composer shows yet. */
  isGivenBack: boolean;
  hasFailed: boolean;
  retries: number;
}

const QUIET_MS = 250;
const MAX_RETRIES = 3;
export const DRAFT_RETRY_BACKOFF = { baseMs: 1000, capMs: 30_000 };

/** One key's draft on its way to and from the main process: at most one load and one write at a time. */
export class DraftSlot {
  /** While this key takes part in a move, its writes wait. */
  association: Promise<DraftAssociation> | undefined;
  /** The session's slot, once this pending one has been moved there. */
  movedTo: DraftSlot | undefined;
  /** A pending draft that is stored only under this key just now. It must be written back before it is overwritten. */
  handOff: DraftSlot | undefined;
  retainCount = 0;

  /** Only saved with the draft: composers get the draft alone, because the message itself is on screen. */
  #inFront: { message: ChatSendPayload; draft: ChatSendPayload | null } | undefined;
  #unsaved: UnsavedChange | undefined;
  /** What this page has last read or written. */
  #stored: ChatComposerDraft | null | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #writing: Promise<void> | undefined;
  #loading: Promise<ChatSendPayload | null> | undefined;
  #loadFailure: { error: unknown } | undefined;

  constructor(
    readonly address: DraftAddress,
    private readonly api: DraftApi,
    private readonly codec: ComposerDraftCodec,
    private readonly notify: () => void,
  ) {}

  get hasUnsavedChange(): boolean {
    return this.#unsaved !== undefined;
  }

  /** The draft, if a message has been given back to it since a composer last changed it. */
  get givenBack(): ChatSendPayload | null {
    return this.#unsaved?.isGivenBack ? this.#unsaved.draft : null;
  }

  /** As `load` gives it, if that is known without asking the main process. */
  get known(): ChatSendPayload | null {
    if (this.#inFront) return this.#inFront.draft;
    if (this.#unsaved) return this.#unsaved.draft;
    return this.#stored ? this.codec.decode(this.#stored) : null;
  }

  get hasError(): boolean {
    return Boolean(this.#unsaved?.hasFailed || this.#loadFailure);
  }

  get isInUse(): boolean {
    const { association, movedTo } = this;
    return this.retainCount > 0 || Boolean(this.#unsaved || this.#inFront || association || this.#loading || movedTo);
  }

  stage(draft: ChatSendPayload | null, isGivenBack = false): void {
    if (this.#inFront) this.#inFront.draft = draft;
    this.#unsaved = { hasFailed: false, retries: 0, ...this.#unsaved, draft, isGivenBack };
    // Nobody wants to see again what was deleted a moment before the page ended.
    this.#flushAfter(this.#recordOf(draft) ? QUIET_MS : 0);
    this.notify();
  }

  /** Makes the message a part of the draft. Fails if that can't be read. */
  async giveBack(message: ChatSendPayload): Promise<void> {
    const stored = await this.load();
    // Another may have been given back in the same moment.
    const draft = this.#unsaved ? this.#unsaved.draft : stored;
    this.stage(draft ? joinDrafts([message, draft]) : message, true);
    this.#flushAfter(0);
  }

  putInFront(message: ChatSendPayload, draft: ChatSendPayload | null): void {
    this.#inFront = { message, draft };
    this.stage(draft);
    this.#flushAfter(0);
  }

  /** A message that is to stay becomes a part of the draft. */
  takeFromFront(stays: boolean): void {
    if (!this.#inFront) return;
    const { draft } = this.#inFront;
    const whole = this.#withFront(draft);
    this.#inFront = undefined;
    if (!stays) this.stage(draft);
    else if (this.#unsaved) this.#unsaved.draft = whole;
  }

  /** An unsaved draft wins over the stored one. */
  async load(): Promise<ChatSendPayload | null> {
    if (this.#inFront) return this.#inFront.draft;
    const stored = this.#unsaved ? null : await this.#loadOnce();
    return this.#unsaved ? this.#unsaved.draft : stored;
  }

  /** Gives the stored draft if it had to be read again. */
  async retry(): Promise<ChatSendPayload | null> {
    const stored = this.#loadFailure ? await this.#loadOnce() : null;
    await this.flush();
    return stored;
  }

  async flush(): Promise<void> {
    while (this.association) await this.association;
    await this.write();
  }

  /** Doesn't wait for a move: the move itself calls this. */
  write(): Promise<void> {
    clearTimeout(this.#timer);
    if (this.#unsaved) this.#writing ??= this.#writeUntilCurrent();
    return this.#writing ?? Promise.resolve();
  }

  /** From now on the session's slot stands for this one. */
  moveTo(session: DraftSlot): void {
    this.movedTo = session;
    session.#stored = this.#stored;
    clearTimeout(this.#timer);
    if (this.#unsaved) session.stage(this.#unsaved.draft);
    this.#unsaved = undefined;
  }

  #flushAfter(delayMs: number): void {
    clearTimeout(this.#timer);
    // A failure shows in `hasError`.
    const flush = () => void this.flush().catch(() => {});
    if (delayMs === 0) flush();
    else this.#timer = setTimeout(flush, delayMs);
  }

  async #writeUntilCurrent(): Promise<void> {
    try {
      while (this.#unsaved) {
        await this.handOff?.write();
        this.handOff = undefined;
        // What couldn't be read is never overwritten.
        await this.#loading;
        if (this.#loadFailure) throw this.#loadFailure.error;

        const change = this.#unsaved;
        const record = this.#recordOf(this.#withFront(change.draft));
        if (record) await this.api.save({ ...this.address, draft: record });
        else await this.api.clear(this.address);
        this.#stored = record;
        this.#unsaved = this.#unsaved === change ? undefined : { ...this.#unsaved, hasFailed: false, retries: 0 };
      }
    } catch (error) {
      this.#noteFailedWrite();
      throw error;
    } finally {
      this.#writing = undefined;
      this.notify();
    }
  }

  /** Null for an empty draft, which isn't stored. */
  #recordOf(draft: ChatSendPayload | null): ChatComposerDraft | null {
    const record = draft && this.codec.encode(draft);
    return record && this.codec.hasContent(record) ? record : null;
  }

  #withFront(draft: ChatSendPayload | null): ChatSendPayload | null {
    return this.#inFront ? joinDrafts(compact([this.#inFront.message, draft])) : draft;
  }

  #noteFailedWrite(): void {
    if (!this.#unsaved) return;
    this.#unsaved.hasFailed = true;
    if (this.#unsaved.retries < MAX_RETRIES) this.#flushAfter(backoffMs(this.#unsaved.retries++, DRAFT_RETRY_BACKOFF));
  }

  #loadOnce(): Promise<ChatSendPayload | null> {
    this.#loading ??= this.#read()
      .then((record) => {
        const draft = record && this.codec.decode(record);
        const isUnseen = this.#stored === undefined;
        this.#stored = record;
        this.#loadFailure = undefined;
        // Somebody was typing before it came, and that would be saved over it.
        if (draft && isUnseen && this.#unsaved) this.stage(joinDrafts(compact([draft, this.#unsaved.draft])), true);
        return draft;
      })
      .catch((error) => {
        this.#loadFailure = { error };
        throw error;
      })
      .finally(() => {
        this.#loading = undefined;
        this.notify();
      });
    return this.#loading;
  }

  /** A stored draft that no longer passes its check would block its key for good, so it is set aside. */
  async #read(): Promise<ChatComposerDraft | null> {
    try {
      return await this.api.load(this.address);
    } catch (error) {
      const unreadable = await this.api.inspectUnreadable(this.address);
      if (!unreadable) throw error;
      await this.api.backupUnreadable({ ...this.address, revision: unreadable.revision });
      return null;
    }
  }
}
