/*
 * Turns a request and its separately delivered answer into one promise. Whichever comes first, the
 * answer or the timeout, ends the other, so neither the listener nor the timer outlives the
 * request.
 */
import type { ChatHistoryGet, ChatHistoryResult } from "@korvane/protocol";

const TIMEOUT_MS = 15_000;

/** Resolves with an error answer too. */
export function requestHistory(chat: Window["agentAPI"]["chat"], request: ChatHistoryGet): Promise<ChatHistoryResult> {
  const { sessionId, cursor, limit } = request;
  console.info("[chat-history] request", { sessionId, cursor, limit });
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      stopListening();
      console.warn("[chat-history] timeout", { sessionId });
      reject(new Error(`[chat-history] timeout: no response for sessionId=${sessionId}`));
    }, TIMEOUT_MS);
    const stopListening = chat.onHistoryResult((answer) => {
      // The listener also hears answers for other sessions and has to let them pass.
      if (answer.sessionId !== sessionId) return;
      stopListening();
      clearTimeout(timer);
      logAnswer(answer);
      resolve(answer);
    });
    // Sent last, once the listener is in place, so that even an immediate answer is heard.
    chat.getHistory(request);
  });
}

function logAnswer(answer: ChatHistoryResult): void {
  const { sessionId, hasMore, messages } = answer;
  if ("error" in answer) {
    console.warn("[chat-history-result] error", { sessionId, error: answer.error });
  } else {
    const { nextCursor } = answer;
    console.info("[chat-history-result] received", { sessionId, hasMore, nextCursor, messageCount: messages.length });
  }
}
