/*
 * Turns each chat message of a page into an answer or an error. A message is first checked against
 * the protocol, then matched with a fault that may be ordered for its type, and then served. Cases
 * that need no session lookup are handled first; the rest get the stored session along with the
 * message. Work on turns goes to the conversations, and reading goes to the store and the session
 * views. A thrown error becomes an answer in the form that fits the request.
 */
import {
  type AgentPortMessage,
  type AgentUiLocale,
  type ChatError,
  type ChatFeedbackSubmit,
  type ChatSnapshotResult,
  CheckError,
  check,
  PagePortMessage,
  type PagePortMessageOf,
} from "@korvane/protocol";
import type { WindowPort } from "../../ground/context/WindowPort.ts";
import { wordingFor } from "../../ground/model/wording.ts";
import { isDiskFull } from "../../ground/store/isDiskFull.ts";
import type { Session } from "../../ground/store/Session.ts";
import { UnknownSessionError } from "../../ground/store/SessionTable.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import type { Reply } from "../requests/decidePlan.ts";
import type { Conversations } from "../turn/Conversations.ts";
import type { TurnServices } from "../turn/TurnServices.ts";
import { ChatRefusal } from "./ChatRefusal.ts";
import { errorFormOf, errorFormOfUnreadable } from "./errorFormOf.ts";
import { SessionViews, snapshotTurnOf } from "./SessionViews.ts";

const SESSIONS_A_PAGE = 30;

/** Takes the pages' chat messages. Each is dealt with, and answered, before the next is read. */
export class ChatDesk {
  readonly #views: SessionViews;
  /** Kept at hand, since the failure to be told may be the store's. */
  #locale: AgentUiLocale;

  constructor(
    private readonly services: TurnServices,
    private readonly conversations: Conversations,
  ) {
    this.#views = new SessionViews(services.store, services.catalog);
    const { preferences } = services.store;
    this.#locale = preferences.read().uiLocale;
    preferences.onDidChange(() => {
      this.#locale = preferences.read().uiLocale;
    });
  }

  /**
   * Nothing is awaited here, which is what keeps the messages in order. A case with slow work must
   * return and answer later through reply.
   */
  receive(port: WindowPort, given: unknown): void {
    const message = check(PagePortMessage, given);
    if (!message.ok) {
      // Without a valid type no fault can be looked up, so this comes first.
      this.#refuseUnreadable(port, given, new CheckError(message.issues));
      return;
    }
    const { faults, timestamp } = this.services.surroundings;
    const { drop, error: refusal, delayMs } = faults.takeForChat(message.value.type) ?? {};
    // Leaves before any work is done: nothing changes, and the page hears nothing.
    if (drop) return;
    // A delay holds back only the answer, since the work is done by then. Undefined posts nothing.
    const reply = (answer: AgentPortMessage | undefined) => {
      if (answer && delayMs) setTimeout(() => port.post(answer), delayMs);
      else if (answer) port.post(answer);
    };
    try {
      // Thrown inside the try, so a played refusal takes the same way to the page as a real one.
      if (refusal) throw new ChatRefusal(refusal.code, refusal.message, refusal.retryable);
      // A case either returns its answer or hands it to reply. Doing both would answer the page
      // twice.
      reply(this.#serve(port, message.value, reply));
    } catch (error) {
      reply(errorFormOf(message.value, this.#chatErrorOf(error), timestamp()));
    }
  }

  /** Undefined where the work has answered by itself. */
  #serve(port: WindowPort, message: PagePortMessage, reply: Reply): AgentPortMessage | undefined {
    const { streams, inbox, surroundings } = this.services;
    switch (message.type) {
      case "chat-request":
        this.conversations.accept(message, port);
        return;
      case "chat-plan-review-resolve":
        this.conversations.decidePlan(message, port, reply);
        return;
      case "chat-cancel": {
        const accepted = this.conversations.cancel(message);
        // The spread carries the request's ids into the answer. The type must come after it, or
        // the answer would keep the request's type.
        return { ...message, type: "chat-cancel-result", accepted, updatedAt: surroundings.timestamp() };
      }
      case "chat-subscribe":
        streams.of(message.sessionId).subscribe(port, message);
        return;
      case "chat-unsubscribe":
        streams.of(message.sessionId).unsubscribe(port);
        return { ...message, type: "chat-unsubscribe-result", unsubscribed: true };
      case "inbox-set-focused-session":
        inbox.setFocus(`window:${port.windowId}`, message.sessionId);
        return;
      case "chat-session-list-get": {
        const { sessions, nextCursor } = this.services.store.sessions.page(message, message.limit ?? SESSIONS_A_PAGE);
        const items = sessions.map((session) => this.#views.summary(session));
        return { type: "chat-session-list-result", requestId: message.requestId, items, ...paging(nextCursor) };
      }
      case "chat-turn-replay-get":
        return { type: "chat-turn-replay-result", ...this.#views.replay(this.#turn(message)) };
      default:
        // An UnknownSessionError from this lookup reaches the page as SESSION_NOT_FOUND, so the
        // cases behind it can count on a session.
        return this.#serveSession(this.services.store.sessions.require(message.sessionId), message);
    }
  }

  #serveSession(session: Session, message: SessionMessage): AgentPortMessage {
    const { store, surroundings } = this.services;
    const sessionId = session.id;
    // Read once, so that the stored change and the answer to the page bear the same time.
    const updatedAt = surroundings.timestamp();
    switch (message.type) {
      case "chat-snapshot-get":
        return this.#snapshot(session, message);
      case "chat-history-get": {
        const page = store.messages.page(sessionId, message.limit, message.cursor);
        return { type: "chat-history-result", sessionId, messages: page.messages, ...paging(page.nextCursor) };
      }
      case "chat-session-detail-get":
        return { type: "chat-session-detail-result", ...this.#views.detail(session) };
      case "chat-session-recommendation-get": {
        const latestTurnId = store.turns.latestOf(sessionId)?.id ?? null;
        const { recommendations } = session;
        return { type: "chat-session-recommendation-result", sessionId, latestTurnId, recommendations };
      }
      case "chat-context-strip-get":
        return { type: "chat-context-strip-result", ...this.#views.contextStrip(sessionId) };
      case "chat-turn-action-executions-get":
        return {
          ...message,
          type: "chat-turn-action-executions-result",
          ...this.#views.executions(this.#turn(message)),
        };
      case "chat-session-title-update": {
        // The source marks the title as the user's own. Store and answer share this object and
        // can't differ.
        const changes = { title: message.title, titleSource: "manual", updatedAt } as const;
        store.sessions.update(sessionId, changes);
        return { type: "chat-session-title-update-result", sessionId, ...changes };
      }
      case "chat-session-archive":
        // Goes through the conversations and not straight to the store, because a turn that is
        // still open has to be ended as well. Unarchiving has no such turn and only changes the
        // row.
        this.conversations.archive(sessionId, updatedAt);
        return { type: "chat-session-archive-result", sessionId, archived: true, updatedAt };
      case "chat-session-unarchive":
        store.sessions.update(sessionId, { archived: false, updatedAt });
        return { type: "chat-session-unarchive-result", sessionId, archived: false, updatedAt };
      case "chat-session-delete":
        this.conversations.delete(sessionId);
        return { type: "chat-session-delete-result", sessionId, deleted: true, deletedAt: updatedAt };
      case "chat-feedback-submit":
        return this.#rate(message, updatedAt);
    }
  }

  /**
   * Reads the stream's position and the stored data in one go. With an await in between, events
   * could arrive that the messages already contain but atSeq doesn't count.
   */
  #snapshot(session: Session, { turnLimit, beforeTurnId }: PagePortMessageOf<"chat-snapshot-get">): ChatSnapshotResult {
    const { store, streams, surroundings } = this.services;
    const sessionId = session.id;
    const { epoch, lastSeq, endedTurns } = streams.of(sessionId);
    // The turn is looked up within this session, so the id of another session's turn is refused.
    const before = beforeTurnId ? this.#turn({ sessionId, turnId: beforeTurnId }).position : undefined;
    // Asks for one turn more than wanted, to learn whether older ones exist. With a limit of 2 and
    // three turns, three are found, the last two are kept and hasOlderTurns is true. Without a
    // limit, all that were found are kept.
    const found = store.turns.lastOf(sessionId, turnLimit && turnLimit + 1, before);
    const turns = turnLimit ? found.slice(-turnLimit) : found;
    // This also decides which messages are read: those of the chosen turns if some were cut off or
    // a starting turn was given, else the whole session's.
    const hasOlderTurns = found.length > turns.length;
    return {
      type: "chat-snapshot-result",
      sessionId,
      streamEpoch: epoch,
      atSeq: lastSeq,
      replayAfterSeq: lastSeq,
      replayEvents: [],
      asOf: surroundings.timestamp(),
      detail: this.#views.detail(session),
      messages: hasOlderTurns || beforeTurnId ? store.messages.ofTurns(turns) : store.messages.ofSession(sessionId),
      subAgentSessions: this.#views.children(sessionId, new Set(turns.map(({ id }) => id))),
      turns: turns.map(snapshotTurnOf),
      presentationTombstones: turns.flatMap(({ id }) => {
        // A turn whose end the stream hasn't recorded gets no tombstone.
        const terminalSeq = endedTurns.get(id);
        return terminalSeq ? { turnId: id, terminalSeq } : [];
      }),
      ...(turnLimit && { turnLimit, hasOlderTurns }),
      ...(beforeTurnId && { beforeTurnId }),
    };
  }

  /**
   * Rates the last assistant message of the turn. The answer is sent even if there is no message
   * to hold the rating.
   */
  #rate(feedback: ChatFeedbackSubmit, updatedAt: string): AgentPortMessage {
    const { sessionId, turnId, value, tags } = feedback;
    const { messages } = this.services.store;
    const turn = this.#turn(feedback);
    // A turn that failed before its first word is reported too: the message that asked for it keeps the report.
    const ratedId =
      messages.ofTurns([turn]).findLast(({ role }) => role === "assistant")?.messageId ?? turn.userMessageId;
    // "unrated" takes an earlier rating away.
    if (ratedId) messages.setFeedback(ratedId, value === "unrated" ? null : { value, updatedAt, tags });
    // An answer with the id "t1:final" gives "t1:final:feedback"; without any message, turn "t1"
    // gives "t1:feedback".
    const feedbackId = `${ratedId ?? turnId}:feedback`;
    return { type: "chat-feedback-submit-result", feedbackId, sessionId, turnId, updatedAt };
  }

  /**
   * A request without a session id, as a replay may be, finds the turn by its id alone. With one,
   * a turn of another session is refused just like one that doesn't exist.
   */
  #turn({ sessionId, turnId }: { sessionId?: string | null; turnId: string }): Turn {
    const turn = this.services.store.turns.find(turnId);
    if (turn && (!sessionId || turn.sessionId === sessionId)) return turn;
    throw new ChatRefusal("TURN_NOT_FOUND", `Unknown turn: ${turnId}`);
  }

  /**
   * Logs only where the first problem lies, such as "data.context", and not what the message said.
   * If no error form can be made from the input, the page gets no answer.
   */
  #refuseUnreadable(port: WindowPort, given: unknown, { message, issues }: CheckError): void {
    this.services.log.warn("unreadable chat message", { at: issues[0]?.path.join("."), windowId: port.windowId });
    const error = { code: "INVALID_REQUEST", message, retryable: false };
    const answer = errorFormOfUnreadable(given, error, this.services.surroundings.timestamp());
    if (answer) port.post(answer);
  }

  /**
   * Refusals and unknown sessions are expected, so they keep their own text and aren't reported.
   * Anything else is reported as a defect, and the page gets a general text in the user's language
   * in place of the error's own.
   */
  #chatErrorOf(error: unknown): ChatError {
    if (error instanceof ChatRefusal) return { code: error.code, message: error.message, retryable: error.retryable };
    if (error instanceof UnknownSessionError)
      return { code: "SESSION_NOT_FOUND", message: error.message, retryable: false };
    this.services.surroundings.reportDefect(error);
    const message = wordingFor(this.#locale)(isDiskFull(error) ? "turn.diskFull" : "turn.failedUnexpectedly");
    return { code: "INTERNAL_ERROR", message, retryable: true };
  }
}

/**
 * Has to match what the default case of #serve leaves over. #serveSession needs a case for each
 * member, since it must return an answer.
 */
type SessionMessage = PagePortMessageOf<
  | "chat-snapshot-get"
  | "chat-history-get"
  | "chat-session-detail-get"
  | "chat-session-recommendation-get"
  | "chat-context-strip-get"
  | "chat-turn-action-executions-get"
  | "chat-session-title-update"
  | "chat-session-archive"
  | "chat-session-unarchive"
  | "chat-session-delete"
  | "chat-feedback-submit"
>;

/**
 * Derives hasMore from the cursor, so the two can't contradict each other.
 */
const paging = (nextCursor: string | undefined) => (nextCursor ? { hasMore: true, nextCursor } : { hasMore: false });
