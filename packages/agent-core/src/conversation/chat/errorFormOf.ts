/*
 * Forms the answers that tell a page its message failed. `errorFormOf` picks the answer's shape by
 * the message's type and copies the ids by which the page can match it. `errorFormOfUnreadable`
 * does the same for a message that failed its check, using only the ids that can be salvaged, and
 * checks the outcome before handing it on.
 */
import {
  type AgentPortMessage,
  type ChatError,
  check,
  checkAgentPortMessage,
  isPlainObject,
  nonBlankText,
  type PagePortMessage,
} from "@korvane/protocol";
import { pickBy } from "es-toolkit";

/**
 * All that is taken over from an unreadable message. An answer that names its message by a further
 * field needs that field here too, or it would go without it.
 */
const NAMING_FIELDS = ["type", "requestId", "sessionId", "turnId", "interactionId"];

/** The answer that says that a message failed; undefined for the few whose answer can't. */
export function errorFormOf(asked: PagePortMessage, error: ChatError, updatedAt: string): AgentPortMessage | undefined {
  switch (asked.type) {
    case "chat-request":
      return { type: "chat-error", requestId: asked.requestId, sessionId: asked.sessionId, error };
    case "chat-cancel":
      // This answer carries no error: `accepted: false` alone tells of the failure.
      return { ...asked, type: "chat-cancel-result", accepted: false, updatedAt };
    case "chat-history-get":
      return { type: "chat-history-result", sessionId: asked.sessionId, messages: [], hasMore: false, error };
    case "chat-session-list-get":
      return { type: "chat-session-list-result", requestId: asked.requestId, items: [], hasMore: false, error };
    case "chat-feedback-submit":
      return { type: "chat-feedback-submit-result", sessionId: asked.sessionId, turnId: asked.turnId, error };
    case "chat-plan-review-resolve": {
      const { sessionId, interactionId } = asked;
      return { type: "chat-plan-review-resolve-result", sessionId, interactionId, error };
    }
    case "chat-turn-replay-get":
      return { type: "chat-turn-replay-result", turnId: asked.turnId, sessionId: asked.sessionId ?? undefined, error };
    case "chat-turn-action-executions-get":
      return { ...asked, type: "chat-turn-action-executions-result", error };
    case "chat-subscribe":
    case "chat-unsubscribe":
    case "inbox-set-focused-session":
      return undefined;
    default:
      // The cast is needed because the compiler can't pair a looked-up type with its form. Every
      // type handled here needs an entry in `ANSWERS_BY_SESSION`.
      return { type: ANSWERS_BY_SESSION[asked.type], sessionId: asked.sessionId, error } as AgentPortMessage;
  }
}

/** For a message that failed its check: it is answered if enough of it can be read to say whose answer it is. */
export function errorFormOfUnreadable(
  given: unknown,
  error: ChatError,
  updatedAt: string,
): AgentPortMessage | undefined {
  if (!isPlainObject(given)) return undefined;
  // A field that is missing or blank is dropped by itself, so the others can still serve. The cast
  // claims more than is known, which is why the answer is checked below.
  const names = pickBy(given, (value, field) => NAMING_FIELDS.includes(field) && check(nonBlankText, value).ok);
  const answer = errorFormOf(names as PagePortMessage, error, updatedAt);
  return answer && checkAgentPortMessage(answer).ok ? answer : undefined;
}

/**
 * For the messages whose answers need only the session's id and the error.
 */
const ANSWERS_BY_SESSION = {
  "chat-snapshot-get": "chat-snapshot-result",
  "chat-session-detail-get": "chat-session-detail-result",
  "chat-session-recommendation-get": "chat-session-recommendation-result",
  "chat-context-strip-get": "chat-context-strip-result",
  "chat-session-title-update": "chat-session-title-update-result",
  "chat-session-archive": "chat-session-archive-result",
  "chat-session-unarchive": "chat-session-unarchive-result",
  "chat-session-delete": "chat-session-delete-result",
} as const;
