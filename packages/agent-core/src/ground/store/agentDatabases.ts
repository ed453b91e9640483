import { existsSync, mkdirSync, renameSync } from "node:fs";
import { dirname, join } from "node:path";
import {
  closeDatabase,
  type Database,
  DatabaseIntegrityError,
  hasTable,
  isDamage,
  openForRaising,
  SIDE_FILE_SUFFIXES,
} from "@korvane/db";
import { FEATURE_TABLES } from "./featureTables.ts";

export const DEFAULT_AGENT_ID = "main";

// The migration from the earlier product copies a table only when the old one has every column that is a primary key
// or NOT NULL without a default. So the tables up to `turn_timeline_item` demand only their ids, and have no foreign
// keys. `state` holds, as JSON, the fields that no query asks for. The tombstones and `writes` only take what is migrated.
export const STORE_STEPS = [
  `CREATE TABLE agent (id TEXT PRIMARY KEY, name TEXT, is_default INTEGER NOT NULL DEFAULT 0, workspace TEXT);
   CREATE TABLE session (
     id TEXT PRIMARY KEY, agent_id TEXT, parent_session_id TEXT, title TEXT, status TEXT,
     archived INTEGER NOT NULL DEFAULT 0, created_at TEXT, updated_at TEXT, workspace_root TEXT, workspace_scope TEXT,
     requested_project_id TEXT, requested_project_name TEXT, effective_project_id TEXT, effective_project_name TEXT,
     project_binding_mode TEXT, state TEXT);
   CREATE INDEX session_by_update ON session (parent_session_id, updated_at, id);
   CREATE TABLE turn (id TEXT PRIMARY KEY, session_id TEXT NOT NULL, position INTEGER, status TEXT, state TEXT);
   CREATE INDEX turn_of_session ON turn (session_id, position);
   CREATE INDEX turn_running ON turn (id) WHERE status = 'running';
   CREATE TABLE message (
     id TEXT PRIMARY KEY, session_id TEXT NOT NULL, turn_id TEXT, position INTEGER, role TEXT, created_at TEXT,
     feedback TEXT, state TEXT);
   CREATE INDEX message_of_session ON message (session_id, position);
   CREATE INDEX message_of_turn ON message (turn_id);
   CREATE TABLE message_part (message_id TEXT NOT NULL, position INTEGER, part TEXT);
   CREATE UNIQUE INDEX part_of_message ON message_part (message_id, position);
   CREATE TABLE session_compaction (session_id TEXT NOT NULL, first_kept_turn_position INTEGER, summary TEXT);
   CREATE INDEX compaction_of_session ON session_compaction (session_id);
   CREATE TABLE chat_turn_presentation_tombstone (session_id TEXT NOT NULL, turn_id TEXT);
   CREATE TABLE turn_timeline_item (turn_id TEXT NOT NULL, from_status TEXT, to_status TEXT, at TEXT);
   CREATE INDEX timeline_of_turn ON turn_timeline_item (turn_id);

   CREATE TABLE chat_request (id TEXT NOT NULL, session_id TEXT NOT NULL, PRIMARY KEY (id, session_id));
   CREATE TABLE turn_record (
     kind TEXT NOT NULL, id TEXT NOT NULL, session_id TEXT NOT NULL, turn_id TEXT NOT NULL, record TEXT NOT NULL,
     PRIMARY KEY (turn_id, kind, id));
   CREATE INDEX record_of_session ON turn_record (session_id, kind);
   CREATE TABLE inbox_message (
     id TEXT PRIMARY KEY, session_id TEXT NOT NULL, event_type TEXT NOT NULL, status TEXT NOT NULL, title TEXT NOT NULL,
     description TEXT NOT NULL, session_title TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL);
   CREATE INDEX inbox_of_session ON inbox_message (session_id);
   CREATE INDEX inbox_by_status ON inbox_message (status);
   CREATE TABLE setting (key TEXT PRIMARY KEY, value TEXT NOT NULL);`,
  FEATURE_TABLES,
  "CREATE INDEX inbox_by_time ON inbox_message (created_at);",
];

export const CHECKPOINT_STEPS = [
  `CREATE TABLE checkpoints (thread_id TEXT NOT NULL, turn_id TEXT, state TEXT);
   CREATE INDEX checkpoint_of_thread ON checkpoints (thread_id);
   CREATE TABLE writes (thread_id TEXT NOT NULL, state TEXT);`,
];

export interface AgentDatabases {
  store: Database;
  checkpoints: Database;
}

/** Opens both files, making them or bringing them up to date. */
export function openAgentDatabases(storePath: string, checkpointPath: string): AgentDatabases {
  const store = naming(storePath, () => openUpToDate(storePath, STORE_STEPS));
  try {
    // A power cut must not take what somebody has sent, nor the note that a call has begun: it would be made again.
    store.pragma("synchronous = FULL");
    naming(storePath, () => ensureDefaultAgent(store, join(dirname(storePath), "workspace")));
    return { store, checkpoints: naming(checkpointPath, () => openSoundCheckpoints(checkpointPath)) };
  } catch (error) {
    closeDatabase(store);
    throw error;
  }
}

/** An export copies the files right after this, so nothing may stay in the write-ahead logs. */
export function closeAgentDatabases({ store, checkpoints }: AgentDatabases): void {
  for (const database of [store, checkpoints]) {
    database.pragma("wal_checkpoint(TRUNCATE)");
    closeDatabase(database);
  }
}

/** Leaves the two files ready for another's rows. */
export function bootstrapAgentDatabase(storePath: string, checkpointPath: string): void {
  closeAgentDatabases(openAgentDatabases(storePath, checkpointPath));
}

/** The user gets to read this failure, and SQLite doesn't say which file it means. */
function naming<Result>(path: string, work: () => Result): Result {
  try {
    return work();
  } catch (cause) {
    throw new Error(`${path}: ${cause instanceof Error ? cause.message : cause}`, { cause });
  }
}

function ensureDefaultAgent(store: Database, workspace: string): void {
  store
    .prepare(
      `INSERT OR REPLACE INTO agent (id, name, is_default, workspace)
       SELECT ?, 'Korvane', 1, ? WHERE NOT EXISTS (SELECT 1 FROM agent WHERE is_default = 1)`,
    )
    .run(DEFAULT_AGENT_ID, workspace);
}

/** They only tell how far a turn had come, so a damaged file is set aside: the chats go on without it. */
function openSoundCheckpoints(path: string): Database {
  try {
    return openCheckpoints(path);
  } catch (error) {
    if (!isDamage(error)) throw error;
  }
  for (const suffix of ["", ...SIDE_FILE_SUFFIXES]) {
    if (existsSync(path + suffix)) renameSync(path + suffix, `${path}.damaged${suffix}`);
  }
  return openCheckpoints(path);
}

/** Chats from the earlier product bring a file that another agent wrote. Its tables stay, out of the way of ours. */
function openCheckpoints(path: string): Database {
  return openUpToDate(path, CHECKPOINT_STEPS, (database) => {
    const columns = database.prepare("SELECT name FROM pragma_table_info('checkpoints')").pluck().all();
    if (columns.length === 0) return;
    if (columns.includes("turn_id") && columns.includes("state")) {
      const finding = database.pragma("quick_check('checkpoints')", { simple: true });
      if (finding !== "ok") throw new DatabaseIntegrityError(String(finding));
      return;
    }
    for (const table of ["checkpoints", "writes"]) {
      if (hasTable(database, table)) database.exec(`ALTER TABLE ${table} RENAME TO earlier_${table}`);
    }
    database.pragma("user_version = 0");
  });
}

function openUpToDate(path: string, steps: string[], makeRoom?: (database: Database) => void): Database {
  mkdirSync(dirname(path), { recursive: true });
  const database = openForRaising(path, steps.length, (opened) => {
    if (makeRoom) opened.transaction(makeRoom)(opened);
    return formatOf(opened);
  });
  try {
    const version = formatOf(database);
    if (version > steps.length) throw new Error("The agent's data was written by a newer version of the application");
    if (version < steps.length) {
      database.transaction(() => {
        for (const step of steps.slice(version)) database.exec(step);
        database.pragma(`user_version = ${steps.length}`);
      })();
    }
    return database;
  } catch (error) {
    closeDatabase(database);
    throw error;
  }
}

const formatOf = (database: Database) => Number(database.pragma("user_version", { simple: true }));
