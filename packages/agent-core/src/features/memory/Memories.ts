import type { CheckedControlParams, ControlPage, MemoryItem, MemoryItemStatus } from "@korvane/protocol";
import { z } from "@korvane/protocol";
import { uniqBy } from "es-toolkit";
import { ControlRefusal } from "../../ground/control/ControlPlane.ts";
import { globContaining } from "../../ground/store/globContaining.ts";
import type { Sql } from "../../ground/store/Sql.ts";
import type { Surroundings } from "../../ground/surroundings/Surroundings.ts";
import { searchTermsOf } from "./searchTerms.ts";

/** A "fact" is recalled when a request touches it; a "preference" says how to work, whatever the request. */
export const MemoryType = z.enum(["fact", "preference"]);

export interface NewMemory {
  content: string;
  type: z.infer<typeof MemoryType>;
  agentId: string;
  sessionId: string | null;
  /** The id of a memory that this one makes out of date. */
  replaces?: string;
}

const MOST_MATCHES = 8;
/** Each of them is part of every request. */
const MOST_PREFERENCES = 100;
/** Some pages of a pasted report: more would hold up the agent. */
const SEARCHED_LENGTH = 10_000;

const SELECT_MEMORIES = `SELECT id, content, type, status, session_id AS sessionId, created_at AS createdAt,
  updated_at AS updatedAt FROM memory`;

/** What the agent keeps about the user from one session to the next. Only active memories are in the search index. */
export class Memories {
  constructor(
    private readonly sql: Sql,
    private readonly surroundings: Pick<Surroundings, "newId" | "timestamp">,
  ) {}

  /** The same text again stays one memory. */
  save({ content, type, agentId, sessionId, replaces }: NewMemory): MemoryItem {
    return this.sql.atomically(() => {
      const same = "SELECT id FROM memory WHERE status = 'active' AND content = ? COLLATE NOCASE";
      const id = this.sql.first<{ id: string }>(same, content)?.id ?? this.surroundings.newId();
      if (replaces) this.setStatus(replaces, "superseded");
      if (type === "preference") this.#requireRoomForPreference(id);
      this.sql.run(
        `INSERT INTO memory (id, content, type, status, agent_id, session_id, created_at, updated_at)
         VALUES (@id, @content, @type, 'active', @agentId, @sessionId, @at, @at)
         ON CONFLICT (id) DO UPDATE SET type = excluded.type`,
        { id, content, type, agentId, sessionId, at: this.surroundings.timestamp() },
      );
      return this.setStatus(id, "active");
    });
  }

  require(id: string): MemoryItem {
    const memory = this.sql.first<MemoryItem>(`${SELECT_MEMORIES} WHERE id = ?`, id);
    if (!memory) throw new ControlRefusal("NOT_FOUND", `Unknown memory: ${id}`);
    return memory;
  }

  setStatus(id: string, status: MemoryItemStatus): MemoryItem {
    const memory = { ...this.require(id), status, updatedAt: this.surroundings.timestamp() };
    this.sql.atomically(() => {
      this.sql.run("UPDATE memory SET status = ?, updated_at = ? WHERE id = ?", status, memory.updatedAt, id);
      this.#dropFromIndex(id);
      if (status !== "active") return;
      const terms = searchTermsOf(memory.content).join(" ");
      this.sql.run("INSERT INTO memory_search (rowid, terms) SELECT position, ? FROM memory WHERE id = ?", terms, id);
    });
    return memory;
  }

  /** For good: the user was told that it can't be undone. */
  delete(id: string): void {
    this.require(id);
    this.sql.atomically(() => {
      this.#dropFromIndex(id);
      this.sql.run("DELETE FROM memory WHERE id = ?", id);
      // Until its parts are merged, the index keeps the words of what left it.
      this.sql.run("INSERT INTO memory_search (memory_search) VALUES ('optimize')");
    });
  }

  /** Newest first. */
  list({ page, pageSize, ...filter }: CheckedControlParams<"memory", "list">): ControlPage<MemoryItem> {
    const { status = null, type = null, agentId = null, sessionId = null, keyword } = filter;
    const values = { status, type, agentId, sessionId, pattern: globContaining(keyword) };
    const where = `WHERE status = coalesce(@status, status) AND type = coalesce(@type, type)
      AND agent_id = coalesce(@agentId, agent_id) AND (@sessionId IS NULL OR session_id = @sessionId)
      AND content GLOB @pattern`;
    const items = this.sql.all<MemoryItem>(
      `${SELECT_MEMORIES} ${where} ORDER BY position DESC LIMIT @pageSize OFFSET @skipped`,
      { ...values, pageSize, skipped: (page - 1) * pageSize },
    );
    return { items, page, pageSize, total: this.sql.count(`SELECT count(*) FROM memory ${where}`, values) };
  }

  /** Every preference, in the order in which they were saved; then the facts that the texts touch, best first. */
  recall(texts: string[]): MemoryItem[] {
    const preferences = this.sql.all<MemoryItem>(
      `${SELECT_MEMORIES} WHERE status = 'active' AND type = 'preference' ORDER BY position`,
    );
    const facts = uniqBy(
      texts.flatMap((text) => this.#bestFactsFor(text)),
      ({ id }) => id,
    );
    return [...preferences, ...facts.slice(0, MOST_MATCHES)];
  }

  /** What doesn't fit isn't saved, since it would push out a wish that the user relies on. */
  #requireRoomForPreference(id: string): void {
    const others = "SELECT count(*) FROM memory WHERE status = 'active' AND type = 'preference' AND id != ?";
    if (this.sql.count(others, id) < MOST_PREFERENCES) return;
    throw new ControlRefusal(
      "INVALID_STATE",
      `Not saved: there are already ${MOST_PREFERENCES} preferences. Tell the user, ask which no longer holds, and pass its id as "replaces".`,
    );
  }

  /** Rare words count most; of equal matches the newer wins. */
  #bestFactsFor(text: string): MemoryItem[] {
    const terms = searchTermsOf(text.slice(0, SEARCHED_LENGTH));
    if (terms.length === 0) return [];
    // A term holds only letters and digits, so in quotes it can't be taken for an operator.
    const query = terms.map((term) => `"${term}"`).join(" OR ");
    return this.sql.all(
      `${SELECT_MEMORIES} JOIN (
         SELECT position, rank FROM memory_search JOIN memory ON position = memory_search.rowid
         WHERE terms MATCH ? AND type = 'fact' ORDER BY rank, position DESC LIMIT ${MOST_MATCHES}
       ) USING (position) ORDER BY rank, position DESC`,
      query,
    );
  }

  #dropFromIndex(id: string): void {
    this.sql.run("DELETE FROM memory_search WHERE rowid = (SELECT position FROM memory WHERE id = ?)", id);
  }
}
