import type {
  AgentPortMessage,
  CheckedControlParams,
  ControlPage,
  InboxBulkResult,
  InboxEventRecord,
  InboxEventType,
  InboxStatus,
} from "@korvane/protocol";
import { wordingFor } from "../../ground/model/wording.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import { globContaining } from "../../ground/store/globContaining.ts";
import type { Session } from "../../ground/store/Session.ts";
import { storedTimeOf } from "../../ground/store/storedFields.ts";
import type { Surroundings } from "../../ground/surroundings/Surroundings.ts";

/** A window repeats its focus while it holds; one that has gone quiet no longer hides messages. */
const FOCUS_HOLDS_MS = 15_000;

const SELECT_MESSAGES = `SELECT id, session_id AS sessionId, title, description, session_title AS sessionTitleSnapshot,
  event_type AS eventType, status AS inboxStatus, created_at AS createdAt, updated_at AS updatedAt FROM inbox_message`;

const IN_SCOPE = { unread: "status = 'unread'", needs_attention: "status IN ('unread', 'pending')", all: "true" };

export const isWaitingMessage = ({ eventType }: { eventType: InboxEventType }) => eventType.startsWith("waiting_");

/** A question that was seen still wants its answer; anything else is done with. */
export const statusOnceSeen = (message: { eventType: InboxEventType }): InboxStatus =>
  isWaitingMessage(message) ? "pending" : "processed";

/** What happened in sessions while the user was looking elsewhere. Every change is told to every window. */
export class Inbox {
  readonly #focus = new Map<string, { sessionId: string | null; since: number }>();

  constructor(
    private readonly store: CompanyStore,
    private readonly broadcast: (message: AgentPortMessage) => void,
    private readonly surroundings: Surroundings,
  ) {}

  setFocus(viewerId: string, sessionId: string | null): void {
    this.#focus.set(viewerId, { sessionId, since: this.surroundings.now() });
  }

  /** A message that belongs to no session has the empty id. */
  raise(
    session: Pick<Session, "id" | "title">,
    eventType: InboxEventType,
    description: string,
    title?: string,
  ): InboxEventRecord {
    const { newId, timestamp, now } = this.surroundings;
    const isSeen = [...this.#focus.values()].some(
      ({ sessionId, since }) => sessionId === session.id && now() - since < FOCUS_HOLDS_MS,
    );
    const createdAt = timestamp();
    const message: InboxEventRecord = {
      id: newId(),
      sessionId: session.id,
      title: title ?? wordingFor(this.store.preferences.read().uiLocale)(`inbox.${eventType}`),
      description,
      sessionTitleSnapshot: session.title,
      eventType,
      inboxStatus: isSeen ? statusOnceSeen({ eventType }) : "unread",
      createdAt,
      updatedAt: createdAt,
    };
    this.store.sql.run(
      `INSERT INTO inbox_message VALUES
       (@id, @sessionId, @eventType, @inboxStatus, @title, @description, @sessionTitleSnapshot, @createdAt, @updatedAt)`,
      message,
    );
    this.broadcast({ type: "inbox-changed", reason: isSeen ? "updated" : "created", messageId: message.id });
    if (!isSeen) this.broadcast({ type: "inbox-push", messages: [message], unreadCount: this.unreadCount() });
    return message;
  }

  unreadCount(): number {
    return this.store.sql.count("SELECT count(*) FROM inbox_message WHERE status = 'unread'");
  }

  /** Newest first. */
  list({ page, pageSize, ...filter }: CheckedControlParams<"inbox", "list">): ControlPage<InboxEventRecord> {
    const values = {
      id: filter.id ?? null,
      types: filter.eventTypes ? JSON.stringify(filter.eventTypes) : null,
      after: storedTimeOf(filter.createdAfter),
      before: storedTimeOf(filter.createdBefore),
      keyword: filter.keyword ? globContaining(filter.keyword) : null,
    };
    // Only what is asked for, so that counting needs no more than an index.
    const conditions = [
      IN_SCOPE[filter.scope],
      values.id && "id = @id",
      values.types && "event_type IN (SELECT value FROM json_each(@types))",
      values.after && "created_at >= @after",
      values.before && "created_at <= @before",
      values.keyword && "(title GLOB @keyword OR description GLOB @keyword OR session_title GLOB @keyword)",
    ];
    const where = `WHERE ${conditions.filter(Boolean).join(" AND ")}`;
    const items = this.#all(
      `INDEXED BY inbox_by_time ${where} ORDER BY created_at DESC, rowid DESC LIMIT @pageSize OFFSET @skipped`,
      {
        ...values,
        pageSize,
        skipped: (page - 1) * pageSize,
      },
    );
    return {
      items,
      page,
      pageSize,
      total: this.store.sql.count(`SELECT count(*) FROM inbox_message ${where}`, values),
    };
  }

  withIds(ids: string[]): InboxEventRecord[] {
    return this.#all("WHERE id IN (SELECT value FROM json_each(?))", JSON.stringify(ids));
  }

  /** Of one session, or of all. */
  unread(sessionId?: string): InboxEventRecord[] {
    return this.#all("WHERE status = 'unread' AND session_id = coalesce(?, session_id)", sessionId ?? null);
  }

  /** "processed" is final. */
  move(messages: InboxEventRecord[], statusOf: (message: InboxEventRecord) => InboxStatus): InboxBulkResult {
    const moving = messages.filter((message) => ![statusOf(message), "processed"].includes(message.inboxStatus));
    const at = this.surroundings.timestamp();
    this.store.atomically(() => {
      for (const message of moving) {
        this.store.sql.run(
          "UPDATE inbox_message SET status = ?, updated_at = ? WHERE id = ?",
          statusOf(message),
          at,
          message.id,
        );
      }
    });
    if (moving.length > 0) this.broadcast({ type: "inbox-changed", reason: "updated" });
    return { matched: messages.length, changed: moving.length, unchanged: messages.length - moving.length };
  }

  /** The session's question was answered, or its turn stopped. */
  closeWaitings(sessionId: string): void {
    this.move(this.#openOf(sessionId).filter(isWaitingMessage), () => "processed");
  }

  /** The session is being deleted. Its messages stay to be read, but ask for nothing any more. */
  closeAllOf(sessionId: string): void {
    this.move(this.#openOf(sessionId), () => "processed");
  }

  #openOf(sessionId: string): InboxEventRecord[] {
    return this.#all("WHERE session_id = ? AND status != 'processed'", sessionId);
  }

  #all(condition: string, ...values: unknown[]): InboxEventRecord[] {
    return this.store.sql.all(`${SELECT_MESSAGES} ${condition}`, ...values);
  }
}
