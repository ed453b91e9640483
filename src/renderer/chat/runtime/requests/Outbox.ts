import type { ChatErrorMessage } from "@korvane/protocol";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { ChatClient } from "../client/ChatClient.ts";
import type { ChatSendPayload, PendingChatRequest } from "./ChatSendPayload.ts";

/** What one conversation has sent, and the snapshot doesn't show yet. */
export class Outbox {
  /** The request that is about to be sent, or was sent last. */
  current: PendingChatRequest | null = null;
  /** By the id of their user message, oldest first. */
  readonly unconfirmed = new Map<string, ChatSendPayload>();
  readonly #withdrawn = new ListenerSet<[ChatSendPayload]>();

  /** Hears of each refused message that has left the thread, and that only the listener can keep now. */
  readonly onWithdrawn = (listener: (message: ChatSendPayload) => void) => this.#withdrawn.add(listener);

  noteRefusal({ requestId, error }: ChatErrorMessage): void {
    if (this.current?.requestId === requestId) this.current = { ...this.current, refusal: error };
  }

  /**
   * To be called with the request before, once the current one is out. No snapshot will ever hold a refused message, so
   * it would stay below all that follows, as if it had been sent.
   */
  withdrawRefused(before: PendingChatRequest | null, { setMessages }: Pick<ChatClient, "setMessages">): void {
    const { refusal, payload } = before ?? {};
    const id = payload?.clientMessageId;
    if (!refusal || !id || id === this.current?.payload.clientMessageId) return;
    this.unconfirmed.delete(id);
    setMessages((messages) => messages.filter((message) => message.id !== id));
    if (!payload.requestKind) this.#withdrawn.emit(payload);
  }
}
