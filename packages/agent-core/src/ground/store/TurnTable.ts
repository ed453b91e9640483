/*
 * Stores turns in the `turn` table, with position and status in columns and the remaining fields
 * as JSON in `state`. `create` numbers a turn and hands it to `save`, which writes the row and
 * also logs each change of status; `transitionsOf` reads that log. Queries for whole turns go
 * through `#all`, which rebuilds and checks them.
 */
import { checked, type TurnStateTransition } from "@korvane/protocol";
import type { CompanyFolder } from "./CompanyFolder.ts";
import type { Sql } from "./Sql.ts";
import { Turn } from "./Turn.ts";

interface TurnRow {
  id: string;
  session_id: string;
  position: number | null;
  status: string | null;
  state: string | null;
}

export class TurnTable {
  constructor(
    private readonly sql: Sql,
    private readonly folder: CompanyFolder,
  ) {}

  find(id: string): Turn | undefined {
    return this.#all("SELECT * FROM turn WHERE id = ?", id)[0];
  }

  latestOf(sessionId: string): Turn | undefined {
    return this.lastOf(sessionId, 1)[0];
  }

  /** The last `count` turns before a position, oldest first; all of them without a count. */
  lastOf(sessionId: string, count = -1, beforePosition = Number.MAX_SAFE_INTEGER): Turn[] {
    // Sorted backwards so that the limit keeps the latest turns, then reversed. SQLite takes a
    // negative limit, the default here, as none.
    return this.#all(
      `SELECT * FROM turn WHERE session_id = ? AND coalesce(position, 0) < ?
       ORDER BY position DESC, rowid DESC LIMIT ?`,
      sessionId,
      beforePosition,
      count,
    ).reverse();
  }

  /** Those from a position on, oldest first. */
  since(sessionId: string, position: number): Turn[] {
    return this.#all(
      "SELECT * FROM turn WHERE session_id = ? AND coalesce(position, 0) >= ? ORDER BY position, rowid",
      sessionId,
      position,
    );
  }

  /** The turns that the user sees as one, up to the given one. */
  logicalTurnOf(turn: Turn): Turn[] {
    const first = turn.logicalTurnId === turn.id ? undefined : this.find(turn.logicalTurnId);
    // If the first turn is at position 3 and this one at 5, it asks for the last 3 before position
    // 6: 3, 4 and 5. That relies on positions without gaps. When the first turn can't be found,
    // the given one stands alone.
    return first ? this.lastOf(turn.sessionId, turn.position - first.position + 1, turn.position + 1) : [turn];
  }

  isRunning(id: string): boolean {
    return this.sql.count("SELECT count(*) FROM turn WHERE id = ? AND status = 'running'", id) > 0;
  }

  running(): Turn[] {
    return this.#all("SELECT * FROM turn WHERE status = 'running'");
  }

  create(fields: Partial<Turn> & Pick<Turn, "id" | "sessionId" | "requestId" | "startedAt">): Turn {
    // A session without turns starts at 1. Position, status and `runStartedAt` come after `fields`
    // below, so a caller can't set them, but may pass another `logicalTurnId`.
    const position = (this.latestOf(fields.sessionId)?.position ?? 0) + 1;
    const turn = { logicalTurnId: fields.id, ...fields, runStartedAt: fields.startedAt, position, status: "running" };
    return this.save(checked(Turn, turn), fields.startedAt);
  }

  /** Notes a change of status in the turn's timeline, under the given time. */
  save(turn: Turn, at: string): Turn {
    const { id, sessionId, position, status, ...state } = turn;
    // Has to be read before the row is replaced. A new turn has no row and counts as "pending", so
    // its first save notes pending to running; a save with the same status notes nothing.
    const before = this.sql.first<TurnRow>("SELECT status FROM turn WHERE id = ?", id)?.status ?? "pending";
    if (before !== status) this.sql.run("INSERT INTO turn_timeline_item VALUES (?, ?, ?, ?)", id, before, status, at);
    const json = this.folder.toStoredJson(state);
    this.sql.run("INSERT OR REPLACE INTO turn VALUES (?, ?, ?, ?, ?)", id, sessionId, position, status, json);
    return turn;
  }

  transitionsOf(id: string): TurnStateTransition[] {
    return this.sql.all(
      `SELECT from_status AS "from", to_status AS "to", at FROM turn_timeline_item
       WHERE turn_id = ? AND from_status IS NOT NULL ORDER BY rowid`,
      id,
    );
  }

  #all(query: string, ...values: unknown[]): Turn[] {
    return this.sql.all<TurnRow>(query, ...values).map(({ id, session_id: sessionId, position, status, state }) => {
      const rest = Object(this.folder.fromStoredJson(state ?? "{}"));
      // `Turn` demands both of these ids, so a row whose `state` lacks them falls back to the
      // turn's own. The columns come last and win over the JSON.
      return checked(Turn, { logicalTurnId: id, requestId: id, ...rest, id, sessionId, position, status });
    });
  }
}
