import type { ChatErrorMessage } from "@korvane/protocol";
import type { ChatSendPayload, PendingChatRequest } from "./ChatSendPayload.ts";

/** What one conversation has sent, and the snapshot doesn't show yet. */
export class Outbox {
  /** The request that is about to be sent, or was sent last. */
  current: PendingChatRequest | null = null;
  /** By the id of their user message, oldest first. */
  readonly unconfirmed = new Map<string, ChatSendPayload>();

  noteRefusal({ requestId, error }: ChatErrorMessage): void {
    if (this.current?.requestId === requestId) this.current = { ...this.current, refusal: error };
  }
}
