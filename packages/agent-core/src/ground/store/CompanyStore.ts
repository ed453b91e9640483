/*
 * Opens the two databases of one account in one company and gives the rest of the agent its tables
 * over them. The tables share one Sql on the main store, so a single transaction can span them;
 * checkpoints lie in a second file with a Sql of their own. Streamed messages may still wait in
 * memory, so work that must find or outlast them flushes first. The methods here are those that
 * reach across several tables, such as renaming a turn or removing a session.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { closeDatabase } from "@korvane/db";
import type { ChatArtifact, ChatInputFile } from "@korvane/protocol";
import type { CallEcho } from "../model/TurnModel.ts";
import type { ActionExecution } from "./ActionExecution.ts";
import { AgentTable } from "./AgentTable.ts";
import { type AgentDatabases, closeAgentDatabases, openAgentDatabases } from "./agentDatabases.ts";
import type { CompanyFolder } from "./CompanyFolder.ts";
import { MessageTable } from "./MessageTable.ts";
import { Preferences } from "./Preferences.ts";
import type { Leave } from "./Session.ts";
import { SessionTable } from "./SessionTable.ts";
import { Sql } from "./Sql.ts";
import type { Turn } from "./Turn.ts";
import { TurnRecords } from "./TurnRecords.ts";
import { TurnTable } from "./TurnTable.ts";

/** What the loop needs to go on besides the turn's messages. */
export interface Checkpoint {
  roundsDone: number;
}

/** The turns before a position are known to the model only by their summary. */
export interface Compaction {
  firstKeptTurnPosition: number;
  summary: string;
}

/** Everything that is kept for one account in one company. */
export class CompanyStore {
  /** Its files were made just now. */
  readonly isNew: boolean;
  readonly sql: Sql;
  readonly agents: AgentTable;
  readonly sessions: SessionTable;
  readonly turns: TurnTable;
  readonly messages: MessageTable;
  readonly artifacts: TurnRecords<ChatArtifact>;
  readonly inputFiles: TurnRecords<ChatInputFile>;
  readonly executions: TurnRecords<ActionExecution>;
  readonly callEchoes: TurnRecords<{ toolCallId: string; echo: CallEcho }>;
  /** Noted before a call does anything: only one without this note was surely not carried out. */
  readonly begunCalls: TurnRecords<{ toolCallId: string }>;
  /** What each yes of an open question stands for. */
  readonly offeredLeaves: TurnRecords<{ cardId: string; yeses: { actionId: string; leave?: Leave }[] }>;
  readonly preferences: Preferences;
  readonly #databases: AgentDatabases;
  /**
   * Not covered by atomically, which opens its transaction on the main store alone.
   */
  readonly #checkpoints: Sql;

  constructor(readonly folder: CompanyFolder) {
    const storePath = join(folder.path, "store.sqlite");
    // Asked before the databases are opened, since opening may create the file and the answer
    // would then come too late.
    this.isNew = !existsSync(storePath);
    this.#databases = openAgentDatabases(storePath, join(folder.path, "checkpoints.sqlite"));
    this.#checkpoints = new Sql(this.#databases.checkpoints);
    this.sql = new Sql(this.#databases.store);
    this.agents = new AgentTable(this.sql, folder);
    this.sessions = new SessionTable(this.sql, folder);
    this.turns = new TurnTable(this.sql, folder);
    this.messages = new MessageTable(this.sql, folder);
    this.artifacts = new TurnRecords("artifact", this.sql, folder);
    this.inputFiles = new TurnRecords("input_file", this.sql, folder);
    this.executions = new TurnRecords("execution", this.sql, folder);
    this.callEchoes = new TurnRecords("call_echo", this.sql, folder);
    this.begunCalls = new TurnRecords("begun_call", this.sql, folder);
    this.offeredLeaves = new TurnRecords("offered_leave", this.sql, folder);
    this.preferences = new Preferences(this.sql);
  }

  /** All of the work's writes or none. Streamed text goes first, so that a rollback can't take it along. */
  atomically<Result>(work: () => Result): Result {
    this.messages.flush();
    return this.sql.atomically(work);
  }

  /** Without a session, whether any session knows it. Pages number their requests by the clock, so two may agree. */
  knowsRequest(requestId: string, sessionId?: string): boolean {
    // For a null session the condition becomes session_id = session_id, which holds for any row
    // that has one.
    const query = "SELECT count(*) FROM chat_request WHERE id = ? AND session_id = coalesce(?, session_id)";
    return this.sql.count(query, requestId, sessionId ?? null) > 0;
  }

  sessionOfRequest(requestId: string): string | undefined {
    return this.sql.first<{ id: string }>("SELECT session_id AS id FROM chat_request WHERE id = ?", requestId)?.id;
  }

  rememberRequest(requestId: string, sessionId: string): void {
    // The same request may be noted again without an error.
    this.sql.run("INSERT OR IGNORE INTO chat_request VALUES (?, ?)", requestId, sessionId);
  }

  checkpointOf({ sessionId, id }: Turn): Checkpoint | undefined {
    const query = "SELECT state FROM checkpoints WHERE thread_id = ? AND turn_id = ?";
    const row = this.#checkpoints.first<{ state: string }>(query, sessionId, id);
    return row && JSON.parse(row.state);
  }

  /**
   * A session has one checkpoint at most: saving one for a new turn drops that of the turn before,
   * and checkpointOf then gives undefined for the older turn. Both steps share a transaction, so a
   * failed insert leaves the earlier checkpoint in place.
   */
  saveCheckpoint({ sessionId, id }: Turn, checkpoint: Checkpoint): void {
    this.#checkpoints.atomically(() => {
      this.#checkpoints.run("DELETE FROM checkpoints WHERE thread_id = ?", sessionId);
      this.#checkpoints.run("INSERT INTO checkpoints VALUES (?, ?, ?)", sessionId, id, JSON.stringify(checkpoint));
    });
  }

  /**
   * Each compaction is added as a new row, so the highest rowid is the latest. Rows without a
   * summary are passed over, and a missing position counts as 0, which means that no turn is left
   * out.
   */
  compactionOf(sessionId: string): Compaction | undefined {
    return this.sql.first(
      `SELECT coalesce(first_kept_turn_position, 0) AS firstKeptTurnPosition, summary FROM session_compaction
       WHERE session_id = ? AND summary IS NOT NULL ORDER BY rowid DESC`,
      sessionId,
    );
  }

  saveCompaction(sessionId: string, { firstKeptTurnPosition, summary }: Compaction): void {
    this.sql.run("INSERT INTO session_compaction VALUES (?, ?, ?)", sessionId, firstKeptTurnPosition, summary);
  }

  /**
   * Opens no transaction itself: a caller that needs all or nothing wraps it in atomically, which
   * also writes waiting messages first.
   */
  removeTurn(id: string): void {
    // Parts are found through their message, so they have to go while the message rows still
    // exist.
    this.sql.run("DELETE FROM message_part WHERE message_id IN (SELECT id FROM message WHERE turn_id = ?)", id);
    for (const table of ["message", "turn_timeline_item", "turn_record"]) {
      this.sql.run(`DELETE FROM ${table} WHERE turn_id = ?`, id);
    }
    this.sql.run("DELETE FROM turn WHERE id = ?", id);
  }

  /** Whatever names the turn, as the ids of its messages do, names it by its new id. */
  renameTurn({ id, sessionId }: Turn, newId: string): void {
    const names = { id, newId, sessionId };
    const renamed = (...columns: string[]) => columns.map((name) => `${name} = replace(${name}, @id, @newId)`).join();
    // Messages that still wait would miss the updates below and be written under the old id later.
    this.messages.flush();
    // Parts come before messages, because the subquery finds the messages by the old turn id,
    // which the next statement changes.
    this.sql.run(
      `UPDATE message_part SET ${renamed("message_id", "part")}
       WHERE message_id IN (SELECT id FROM message WHERE turn_id = @id)`,
      names,
    );
    this.sql.run(`UPDATE message SET ${renamed("id", "turn_id", "state")} WHERE turn_id = @id`, names);
    this.sql.run(`UPDATE turn_record SET ${renamed("turn_id", "record")} WHERE turn_id = @id`, names);
    this.sql.run(`UPDATE turn_timeline_item SET ${renamed("turn_id")} WHERE turn_id = @id`, names);
    // A child session's parent field holds the id of the turn that started it, so the children's
    // state has to follow.
    this.sql.run(`UPDATE session SET ${renamed("state")} WHERE parent_session_id = @sessionId`, names);
    this.sql.run(`UPDATE turn SET ${renamed("id", "state")} WHERE id = @id`, names);
  }

  /**
   * Going through atomically writes waiting messages first, so that they are deleted here too and
   * don't come back with the next flush. Parts and timeline items have no session id in these
   * queries; they are looked up through message and turn, and so go before the loop empties those
   * tables.
   */
  removeSession(id: string): void {
    this.atomically(() => {
      this.sql.run("DELETE FROM message_part WHERE message_id IN (SELECT id FROM message WHERE session_id = ?)", id);
      this.sql.run("DELETE FROM turn_timeline_item WHERE turn_id IN (SELECT id FROM turn WHERE session_id = ?)", id);
      for (const table of SESSION_TABLES) this.sql.run(`DELETE FROM ${table} WHERE session_id = ?`, id);
      this.sql.run("DELETE FROM session WHERE id = ?", id);
    });
    // Those of an earlier agent, too.
    const tables = this.#checkpoints.all<{ name: string }>(
      `SELECT t.name FROM sqlite_schema t, pragma_table_info(t.name) c WHERE t.type = 'table' AND c.name = 'thread_id'`,
    );
    // Any table with a thread_id column is cleared. A table's name can't be a bound parameter, so
    // it is put into the statement in quotes.
    for (const { name } of tables) this.#checkpoints.run(`DELETE FROM "${name}" WHERE thread_id = ?`, id);
  }

  close(): void {
    this.messages.flush();
    closeAgentDatabases(this.#databases);
  }

  /**
   * Closes without writing what still waits. Dropping it also stops the timer, which would
   * otherwise fire on a closed database.
   */
  abandon(): void {
    this.messages.dropUnwritten();
    closeDatabase(this.#databases.store);
    closeDatabase(this.#databases.checkpoints);
  }
}

/**
 * Each of these is cleared by its session_id column.
 */
const SESSION_TABLES = [
  "message",
  "turn",
  "turn_record",
  "session_compaction",
  "chat_turn_presentation_tombstone",
  "chat_request",
];
