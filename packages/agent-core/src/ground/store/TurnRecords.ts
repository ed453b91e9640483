/*
 * Keeps items as JSON in `turn_record`, a table that several kinds can share, since each query
 * asks for the instance's own kind. Saving an id again in the same turn overwrites its record,
 * while another turn adds a row; the queries by session therefore have to reduce the rows to one
 * per id.
 */
import type { CompanyFolder } from "./CompanyFolder.ts";
import type { Sql } from "./Sql.ts";
import type { Turn } from "./Turn.ts";

/** Records of one kind that turns leave behind. A later turn may have a newer record under the same id. */
export class TurnRecords<Item> {
  constructor(
    private readonly kind: string,
    private readonly sql: Sql,
    private readonly folder: CompanyFolder,
  ) {}

  save(turn: Turn, id: string, item: Item): void {
    this.sql.run(
      "INSERT INTO turn_record VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET record = excluded.record",
      this.kind,
      id,
      turn.sessionId,
      turn.id,
      this.folder.toStoredJson(item),
    );
  }

  ofTurn(turnId: string): Item[] {
    return this.#all("SELECT record FROM turn_record WHERE kind = ? AND turn_id = ? ORDER BY rowid", turnId);
  }

  /** The newest record of each id, oldest first. */
  ofSession(sessionId: string): Item[] {
    // Beside a lone `max()`, SQLite takes the other columns from the row that holds the maximum,
    // so `record` is the newest. Saving a, b, then a in a later turn gives b, a.
    return this.#all(
      "SELECT record, max(rowid) AS age FROM turn_record WHERE kind = ? AND session_id = ? GROUP BY id ORDER BY age",
      sessionId,
    );
  }

  tallyOf(sessionId: string): { count: number; latestId: string | null } {
    // Ids are counted once, however many turns saved them. Without any rows the aggregate still
    // returns one, with 0 and null.
    const tally = this.sql.first<{ count: number; latestId: string | null }>(
      "SELECT count(DISTINCT id) AS count, id AS latestId, max(rowid) FROM turn_record WHERE kind = ? AND session_id = ?",
      this.kind,
      sessionId,
    );
    return { count: tally?.count ?? 0, latestId: tally?.latestId ?? null };
  }

  #all(query: string, owner: string): Item[] {
    const rows = this.sql.all<{ record: string }>(query, this.kind, owner);
    return rows.map(({ record }) => this.folder.fromStoredJson(record) as Item);
  }
}
