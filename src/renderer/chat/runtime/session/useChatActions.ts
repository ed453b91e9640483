import { useState } from "react";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import type { ChatSendPayload } from "../requests/ChatSendPayload.ts";
import type { ChatSendOptions } from "./ChatSendController.ts";
import type { ChatSessionView } from "./useChatSessionView.ts";

type Operations = Pick<ChatSessionView, "send" | "stop" | "retry" | "submitFeedback" | "sendWaitingAnswer">;

interface ChatActionsInputs<File> {
  session: Operations & Pick<ChatSessionView, "resolvedSessionId">;
  /** A new session's first message comes with its request id, by which the session's id can be awaited. */
  onMessageSubmitted?(payload: ChatSendPayload, requestId: string | undefined): void;
  onMessageSent?(payload: ChatSendPayload, sessionId: string | null): void;
  onOpenFile?(file: File): void;
}

export type ChatActions<File> = Operations & { openFile(file: File): void };

/** The view's operations as callbacks that never change, and act on the latest session. */
export function useChatActions<File = string>(inputs: ChatActionsInputs<File>): ChatActions<File> {
  const latest = useLatest(inputs);
  const [actions] = useState<ChatActions<File>>({
    send: (payload, options) => send(latest.current, payload, options),
    stop: () => latest.current.session.stop(),
    retry: (turnId) => latest.current.session.retry(turnId),
    submitFeedback: (...feedback) => latest.current.session.submitFeedback(...feedback),
    sendWaitingAnswer: (...answer) => latest.current.session.sendWaitingAnswer(...answer),
    openFile: (file) => latest.current.onOpenFile?.(file),
  });
  return actions;
}

function send<File>(inputs: ChatActionsInputs<File>, payload: ChatSendPayload, options: ChatSendOptions = {}): void {
  const { session, onMessageSubmitted, onMessageSent } = inputs;
  const sessionId = session.resolvedSessionId;
  const requestId = options.requestId ?? (!sessionId && onMessageSubmitted ? `req_${crypto.randomUUID()}` : undefined);
  session.send(payload, { ...options, requestId });

  afterSending("post-submit", () => onMessageSubmitted?.(payload, requestId));
  afterSending("post-send", () => onMessageSent?.(payload, sessionId));
}

/** The message has left, so nothing may tell the composer otherwise. What was thrown could hold its text. */
function afterSending(name: string, callback: () => void): void {
  try {
    callback();
  } catch {
    console.error(`[chat] ${name} callback failed`);
  }
}
