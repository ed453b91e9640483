import { isSameContext } from "@korvane/protocol";
import { create } from "zustand";
import { getSessionScope, type SessionScope } from "../../../shell/state/sessionScope.ts";
import type { ChatSendPayload } from "./ChatSendPayload.ts";

/** Messages that didn't go out, and that nothing on screen holds any more. They wait here for a composer. */
const useUnsentMessages = create<{ messages: { scope: SessionScope | null; payload: ChatSendPayload }[] }>(() => ({
  messages: [],
}));

export function keepUnsentMessage(scope: SessionScope | null, payload: ChatSendPayload): void {
  useUnsentMessages.setState(({ messages }) => ({ messages: [...messages, { scope, payload }] }));
}

export const useHasUnsentMessages = () => useUnsentMessages(({ messages }) => messages.length > 0);

/** Oldest first. What was written for another company is dropped. */
export function takeUnsentMessages(): ChatSendPayload[] {
  const { messages } = useUnsentMessages.getState();
  useUnsentMessages.setState({ messages: [] });
  return messages.filter(({ scope }) => isSameContext(scope, getSessionScope())).map(({ payload }) => payload);
}
