/*
 * Stores chat messages in two tables, one row for the message and one for each part, and puts them
 * together again on reading. save writes at once, while saveSoon collects streamed changes by
 * message id until the timer or a flush writes them in one transaction. Every read goes through
 * #all, which flushes first, so no reader misses waiting text. Paths inside the company's folder
 * are stored relative and restored on the way out.
 */
import { type ChatFeedback, type ChatMessage, turnIdOfMessageId } from "@korvane/protocol";
import type { CompanyFolder } from "./CompanyFolder.ts";
import type { Sql } from "./Sql.ts";
import { UNKNOWN_TIME } from "./storedFields.ts";

/** A kill loses at most a quarter of a second of streamed text. */
const WRITE_WITHIN_MS = 200;

interface MessageRow {
  id: string;
  turn_id: string | null;
  position: number | null;
  role: string | null;
  created_at: string | null;
  feedback: string | null;
  state: string | null;
  parts: string | null;
}

/**
 * The parts are JSON texts joined by commas in order of position; #all puts brackets around them
 * and parses the whole as one array.
 */
const SELECT_MESSAGES = `SELECT *,
  (SELECT group_concat(part, ',' ORDER BY position) FROM message_part WHERE message_id = message.id) AS parts
  FROM message`;

/** Messages and their parts. Writes may wait a moment, to be made together; whoever reads sees them all. */
export class MessageTable {
  /**
   * By message id. fromPart is the first part that has to be written again.
   */
  readonly #unwritten = new Map<string, { sessionId: string; message: ChatMessage; fromPart: number }>();
  #timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly sql: Sql,
    private readonly folder: CompanyFolder,
  ) {}

  /**
   * Parts before fromPart are taken to be stored already. Parts beyond the end of a shortened
   * message aren't deleted here; keepParts does that.
   */
  save(sessionId: string, message: ChatMessage, fromPart = 0): void {
    const { messageId, turnId, role, createdAt, parts, modelRef, metadata } = message;
    // max(position) gives one row even for a session without messages, so its first message gets
    // position 1. For a known id only the state changes: its position, role and time stay as first
    // saved.
    this.sql.run(
      `INSERT INTO message (id, session_id, turn_id, role, created_at, state, position)
       SELECT @messageId, @sessionId, @turnId, @role, @createdAt, @state, coalesce(max(position), 0) + 1
       FROM message WHERE session_id = @sessionId
       ON CONFLICT (id) DO UPDATE SET state = excluded.state`,
      { messageId, sessionId, turnId, role, createdAt, state: this.folder.toStoredJson({ modelRef, metadata }) },
    );
    for (let position = fromPart; position < parts.length; position++) {
      const json = this.folder.toStoredJson(parts[position]);
      this.sql.run("INSERT OR REPLACE INTO message_part VALUES (?, ?, ?)", messageId, position, json);
    }
  }

  /** Drops the message's later parts, and with the first of them the message. */
  keepParts(id: string, count: number): void {
    // A message that still waits would otherwise bring the dropped parts back at the next flush.
    this.flush();
    this.sql.run("DELETE FROM message_part WHERE message_id = ? AND position >= ?", id, count);
    if (count === 0) this.sql.run("DELETE FROM message WHERE id = ?", id);
  }

  /** The message is written as it stands by then. */
  saveSoon(sessionId: string, message: ChatMessage, fromPart: number): void {
    const earlier = this.#unwritten.get(message.messageId)?.fromPart ?? fromPart;
    // The lowest start wins: if part 3 changed and then part 5, writing has to begin at 3, or the
    // change to part 3 would be lost.
    this.#unwritten.set(message.messageId, { sessionId, message, fromPart: Math.min(earlier, fromPart) });
    // A running timer isn't started anew, so a steady stream can't put off the write.
    this.#timer ??= setTimeout(() => this.flush(), WRITE_WITHIN_MS);
  }

  flush(): void {
    if (this.#unwritten.size === 0) return;
    this.sql.atomically(() => {
      for (const { sessionId, message, fromPart } of this.#unwritten.values()) this.save(sessionId, message, fromPart);
    });
    // Only after the transaction: if a save throws, the messages stay in the map for the next
    // flush.
    this.dropUnwritten();
  }

  dropUnwritten(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#unwritten.clear();
  }

  find(id: string): ChatMessage | undefined {
    return this.#all("WHERE id = ?", id)[0];
  }

  ofSession(sessionId: string): ChatMessage[] {
    return this.#all("WHERE session_id = ? ORDER BY position, rowid", sessionId);
  }

  ofTurns(turns: { id: string }[]): ChatMessage[] {
    // As one JSON array, any number of ids fits into a single parameter.
    const ids = JSON.stringify(turns.map(({ id }) => id));
    return this.#all("WHERE turn_id IN (SELECT value FROM json_each(?)) ORDER BY position, rowid", ids);
  }

  /** The user's messages that say which skills are followed, oldest first. */
  aboutSkills(sessionId: string): ChatMessage[] {
    return this.#all(
      `WHERE session_id = ? AND role = 'user' AND (state LIKE '%"missing_skills"%' OR EXISTS (
         SELECT 1 FROM message_part WHERE message_id = message.id AND part LIKE '%"skill-ref"%'))
       ORDER BY position, rowid`,
      sessionId,
    );
  }

  /** Newest first; the cursor is the id of the last message of the page before. Without a limit, all of them. */
  page(sessionId: string, limit: number | undefined, cursor: string | undefined) {
    // Position and rowid are compared as a pair, so messages with equal positions still have a
    // fixed order across pages. A missing position counts as 0, since a comparison with NULL would
    // drop the row.
    const found = this.#all(
      `WHERE session_id = @sessionId AND (@cursor IS NULL OR
         (coalesce(position, 0), rowid) < (SELECT coalesce(position, 0), rowid FROM message WHERE id = @cursor))
       ORDER BY position DESC, rowid DESC LIMIT @limit`,
      { sessionId, cursor: cursor ?? null, limit: limit === undefined ? -1 : limit + 1 },
    );
    // One more row than asked for is read to learn whether another page follows. With a limit of
    // 20, a 21st row makes the 20th message the cursor; it is not returned itself. In SQLite a
    // limit of -1 means none.
    const nextCursor = limit !== undefined && found.length > limit ? found[limit - 1]?.messageId : undefined;
    return { messages: found.slice(0, limit), nextCursor };
  }

  setFeedback(id: string, feedback: ChatFeedback | null): void {
    // Null is stored as the JSON text null, so the message then reads back with feedback: null,
    // while an empty column gives no such field.
    this.sql.run("UPDATE message SET feedback = ? WHERE id = ?", JSON.stringify(feedback), id);
  }

  #all(condition: string, ...values: unknown[]): ChatMessage[] {
    this.flush();
    // The columns come after the state and overrule it. Rows with gaps still give a message: an
    // unknown role counts as the assistant's, and the turn's id is derived from the message's id
    // or, failing that, is that id.
    return this.sql.all<MessageRow>(`${SELECT_MESSAGES} ${condition}`, ...values).map((row) => ({
      ...Object(this.folder.fromStoredJson(row.state ?? "{}")),
      ...(row.feedback && { feedback: JSON.parse(row.feedback) }),
      messageId: row.id,
      turnId: row.turn_id ?? turnIdOfMessageId(row.id) ?? row.id,
      role: row.role === "user" || row.role === "tool" ? row.role : "assistant",
      createdAt: row.created_at ?? UNKNOWN_TIME,
      parts: this.folder.fromStoredJson(`[${row.parts ?? ""}]`),
    }));
  }
}
