/*
 * Stores chat sessions in the `session` table and turns its rows back into `Session` objects. Some
 * fields have columns of their own, and the rest travels as JSON in `state`. Single reads and
 * lists pass through `#read`, which joins the two; writes pass through `#write`, which splits them
 * again and replaces the whole row. So a change in how a field is kept has to be made in both. No
 * session is cached here: `update` reads the row anew, merges and writes it back.
 */
import { type ChatSessionListGet, type ControlListParams, type ControlPage, checked } from "@korvane/protocol";
import type { CompanyFolder } from "./CompanyFolder.ts";
import { globContaining } from "./globContaining.ts";
import { Session } from "./Session.ts";
import type { Sql } from "./Sql.ts";
import { UNKNOWN_TIME } from "./storedFields.ts";

/**
 * The keys are the column names: `#write` builds its INSERT from them, so a key without a matching
 * column makes every write fail.
 */
interface SessionRow {
  id: string;
  agent_id: string | null;
  parent_session_id: string | null;
  title: string | null;
  status: string | null;
  archived: number;
  created_at: string | null;
  updated_at: string | null;
  workspace_root: string | null;
  workspace_scope: string | null;
  requested_project_id: string | null;
  requested_project_name: string | null;
  effective_project_id: string | null;
  effective_project_name: string | null;
  project_binding_mode: string | null;
  state: string | null;
}

export class UnknownSessionError extends Error {
  constructor(sessionId: string) {
    // Pages recognise it by how the text begins.
    super(`Unknown session: ${sessionId}`);
  }
}

export class SessionTable {
  constructor(
    private readonly sql: Sql,
    private readonly folder: CompanyFolder,
  ) {}

  find(id: string): Session | undefined {
    const row = this.sql.first<SessionRow>("SELECT * FROM session WHERE id = ?", id);
    return row && this.#read(row);
  }

  require(id: string): Session {
    const session = this.find(id);
    if (!session) throw new UnknownSessionError(id);
    return session;
  }

  create(fields: Partial<Session> & { id: string }): Session {
    // `fields` is spread last, so a caller can override the flag. Rows read back get no such
    // default here.
    return this.#write(checked(Session, { holdsOutsideText: false, ...fields }));
  }

  update(id: string, changes: Partial<Session>): Session {
    // An unknown id throws before anything is written. The merge is shallow: a `project` in the
    // changes replaces the old one whole.
    return this.#write({ ...this.require(id), ...changes });
  }

  childrenOf(id: string): Session[] {
    return this.#all("SELECT * FROM session WHERE parent_session_id = ? ORDER BY created_at, title", id);
  }

  withKey(agentId: string, channel: Session["channel"], sessionKey: string): Session | undefined {
    // Both values live in the JSON, not in columns. A row without `state` gives null for them and
    // so never matches.
    const query = "SELECT * FROM session WHERE agent_id = ? AND state ->> 'channel' = ? AND state ->> 'sessionKey' = ?";
    return this.#all(query, agentId, channel, sessionKey)[0];
  }

  inProgress(): Session[] {
    return this.#all("SELECT * FROM session WHERE status = 'in_progress'");
  }

  /** Newest first, without child sessions. The cursor is a place, not a count, so a change between pages skips none. */
  page({ cursor, keyword, status, archived, projectId }: ChatSessionListGet, limit: number) {
    // `place` is the time followed by the id, so sessions updated at the same moment still have a
    // fixed order, and the next page takes what sorts strictly below the cursor. A null parameter
    // switches its filter off, as does an empty list of statuses or an empty `projectId`. One row
    // more than the limit is read, to learn whether another page follows.
    const found = this.#all(
      `SELECT *, coalesce(updated_at, '${UNKNOWN_TIME}') || ' ' || id AS place FROM session
       WHERE parent_session_id IS NULL AND (@cursor IS NULL OR place < @cursor)
         AND coalesce(title, '') GLOB @pattern AND (@archived IS NULL OR archived = @archived)
         AND (@statuses = '[]' OR status IN (SELECT value FROM json_each(@statuses)))
         AND (@projectId IS NULL OR effective_project_id = @projectId)
       ORDER BY place DESC LIMIT @limit`,
      {
        cursor: cursor ?? null,
        pattern: globContaining(keyword?.trim()),
        archived: typeof archived === "boolean" ? Number(archived) : null,
        statuses: JSON.stringify(status ?? []),
        projectId: projectId || null,
        limit: limit + 1,
      },
    );
    // With a limit of 20, 21 rows make the 20th the cursor, and the 21st is dropped to open the
    // next page; 20 rows or fewer give no cursor. The text must be built just like `place` in the
    // query, or pages would repeat or skip sessions.
    const last = found.length > limit ? found[limit - 1] : undefined;
    return { sessions: found.slice(0, limit), nextCursor: last && `${last.updatedAt} ${last.id}` };
  }

  /** Newest first, without child sessions. A migrated session may have no status, and then reads as completed. */
  numberedPage({ page, pageSize, keyword, status }: ControlListParams): ControlPage<Session> {
    const values = { pattern: globContaining(keyword), status: status ?? null };
    // Shared by both queries, so that `total` counts just what the pages go through.
    const matches = `FROM session WHERE parent_session_id IS NULL AND coalesce(title, '') GLOB @pattern
      AND (@status IS NULL OR coalesce(status, 'completed') = @status)`;
    // Pages count from 1: page 3 with 20 to a page skips 40 rows.
    const items = this.#all(`SELECT * ${matches} ORDER BY updated_at DESC, id DESC LIMIT @pageSize OFFSET @skipped`, {
      ...values,
      pageSize,
      skipped: (page - 1) * pageSize,
    });
    return { items, page, pageSize, total: this.sql.count(`SELECT count(*) ${matches}`, values) };
  }

  #all(query: string, ...values: unknown[]): Session[] {
    return this.sql.all<SessionRow>(query, ...values).map((row) => this.#read(row));
  }

  #read(row: SessionRow): Session {
    // The order of the spreads decides who wins. The parent built from the column is only a
    // fallback for a `state` that has none, while the columns after `state` override anything of
    // the same name in it. A scope of "session" means that the root is the session's own folder,
    // so it reads as no project path.
    return checked(Session, {
      parent: row.parent_session_id && { sessionId: row.parent_session_id, turnId: "" },
      ...(row.state ? Object(this.folder.fromStoredJson(row.state)) : { isTitleSettled: true }),
      id: row.id,
      agentId: row.agent_id,
      title: row.title,
      status: row.status,
      archived: row.archived === 1,
      createdAt: row.created_at,
      updatedAt: row.updated_at,
      projectPath: row.workspace_scope === "session" ? null : row.workspace_root,
      project: row.effective_project_id && {
        projectId: row.effective_project_id,
        projectName: row.effective_project_name,
        bindingMode: row.project_binding_mode,
        requestedProjectId: row.requested_project_id,
        requestedProjectName: row.requested_project_name,
        readonly: false,
        readonlyReason: null,
      },
    });
  }

  #write(session: Session): Session {
    // What isn't named here goes into `state`, so a new field of `Session` is kept without a new
    // column. `parent` stays in there whole, with its turn; its column only repeats the session id
    // for the queries.
    const { id, agentId, title, status, archived, createdAt, updatedAt, project, projectPath, ...state } = session;
    const row: SessionRow = {
      id,
      agent_id: agentId,
      parent_session_id: session.parent?.sessionId ?? null,
      title,
      status,
      archived: Number(archived),
      created_at: createdAt,
      updated_at: updatedAt,
      workspace_root: projectPath ?? this.folder.ofWork(session),
      workspace_scope: projectPath ? "project" : "session",
      requested_project_id: project?.requestedProjectId ?? null,
      requested_project_name: project?.requestedProjectName ?? null,
      effective_project_id: project?.projectId ?? null,
      effective_project_name: project?.projectName ?? null,
      project_binding_mode: project?.bindingMode ?? null,
      state: this.folder.toStoredJson(state),
    };
    const columns = Object.keys(row);
    this.sql.run(`INSERT OR REPLACE INTO session (${columns}) VALUES (${columns.map((name) => `@${name}`)})`, row);
    return session;
  }
}
