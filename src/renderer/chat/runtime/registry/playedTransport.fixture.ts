import type { AgentPortMessage, ChatCancelResult, ChatErrorMessage, ChatEventMessage } from "@korvane/protocol";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { ChatMessageSource } from "./ChatRuntimeRegistry.ts";

/** A transport that hands on whatever `deliver` is given. */
export function createPlayedTransport(): ChatMessageSource & { deliver(...messages: AgentPortMessage[]): void } {
  const rethrow = (error: unknown) => {
    throw error;
  };
  const events = new ListenerSet<[ChatEventMessage]>(rethrow);
  const errors = new ListenerSet<[ChatErrorMessage]>(rethrow);
  const cancelResults = new ListenerSet<[ChatCancelResult]>(rethrow);
  return {
    onChatEvent: (listener) => events.add(listener),
    onChatError: (listener) => errors.add(listener),
    onCancelResult: (listener) => cancelResults.add(listener),
    deliver(...messages) {
      for (const message of messages) {
        if (message.type === "chat-event") events.emit(message);
        if (message.type === "chat-error") errors.emit(message);
        if (message.type === "chat-cancel-result") cancelResults.emit(message);
      }
    },
  };
}
