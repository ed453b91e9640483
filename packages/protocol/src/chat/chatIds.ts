let requestCount = 0;

/** For pages: each counts its own requests. */
export function nextChatRequestId(): string {
  requestCount += 1;
  return `req_${Date.now()}_${requestCount}`;
}

export const waitingAnswerRequestId = () => `req_waiting_${Date.now()}`;

/** The id of a request's user message when the page gave it none of its own. */
export const userMessageIdOf = (requestId: string) => `msg_${requestId}`;

/** The message that holds a turn's work: reasoning, tool calls and the text between them. */
export const assistantMessageIdOf = (turnId: string) => `${turnId}:assistant`;

/** The message that holds a turn's last answer. */
export const finalMessageIdOf = (turnId: string) => `${turnId}:final`;

/** Null for an id that doesn't tell its turn. */
export function turnIdOfMessageId(messageId: string): string | null {
  return /^(.+):(?:assistant|execution|final)(?::\d+)?$/s.exec(messageId)?.[1] ?? null;
}
