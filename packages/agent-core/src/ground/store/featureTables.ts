/**
 * Holds the SQL that creates the tables for memories, scheduled tasks, skills, plugins, boards,
 * MCP servers and channels, joined by newlines into one script. Each constant ends its statements
 * with semicolons, which the joining relies on. No table declares a foreign key, so SQLite doesn't
 * check that a task_id or parent_id points at an existing row. No trigger fills memory_search
 * either: whoever writes a memory has to write its search terms too.
 */
const MEMORY_TABLES = `
  CREATE TABLE memory (
    position INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, content TEXT NOT NULL, type TEXT NOT NULL,
    status TEXT NOT NULL, agent_id TEXT NOT NULL, session_id TEXT, created_at TEXT NOT NULL, updated_at TEXT NOT NULL);
  CREATE INDEX memory_by_content ON memory (content COLLATE NOCASE) WHERE status = 'active';
  CREATE INDEX memory_by_type ON memory (type, updated_at) WHERE status = 'active';
  CREATE VIRTUAL TABLE memory_search USING fts5 (terms, tokenize = 'porter unicode61');`;

/**
 * The agent table must exist before this runs, or ALTER TABLE fails. Rows already in it get a null
 * state.
 */
const AGENT_COLUMNS = "ALTER TABLE agent ADD COLUMN state TEXT;";

/**
 * The index run_open holds only unfinished runs: a run leaves it as soon as finished_at is set, so
 * it stays small however long the history grows.
 */
const TASK_TABLES = `
  CREATE TABLE cron_task (id TEXT PRIMARY KEY, state TEXT NOT NULL);
  CREATE TABLE cron_run (
    id TEXT PRIMARY KEY, task_id TEXT NOT NULL, trigger_source TEXT NOT NULL, status TEXT NOT NULL,
    triggered_at TEXT NOT NULL, started_at TEXT, finished_at TEXT, summary TEXT, error TEXT, session_id TEXT,
    turn_id TEXT);
  CREATE INDEX run_of_task ON cron_run (task_id);
  CREATE INDEX run_by_time ON cron_run (triggered_at);
  CREATE INDEX run_open ON cron_run (finished_at) WHERE finished_at IS NULL;`;

/**
 * The keys are pairs, so two sources may each have a skill of the same name or code, but one
 * source can't have it twice.
 */
const SKILL_TABLES = `
  CREATE TABLE disabled_skill (source TEXT NOT NULL, name TEXT NOT NULL, PRIMARY KEY (source, name));
  CREATE TABLE synced_skill (source TEXT NOT NULL, code TEXT NOT NULL, sha256 TEXT NOT NULL, PRIMARY KEY (source, code));
  CREATE TABLE skill_source (source TEXT PRIMARY KEY, last_success_at INTEGER NOT NULL);`;

const PLUGIN_TABLES = "CREATE TABLE plugin (name TEXT PRIMARY KEY, standing TEXT NOT NULL);";

/**
 * UNIQUE lets SQLite store many nulls, so nodes without a file_name don't collide, while two nodes
 * can't share a file.
 */
const BOARD_TABLES = `
  CREATE TABLE board_node (
    id TEXT PRIMARY KEY, parent_id TEXT, position INTEGER NOT NULL, name TEXT NOT NULL, file_name TEXT UNIQUE,
    template_code TEXT, published_to TEXT, opened_at INTEGER, open_number INTEGER);
  CREATE TABLE board_install_job (id TEXT PRIMARY KEY, state TEXT NOT NULL, items TEXT NOT NULL);`;

/**
 * A second operation with the same idempotency_key is refused by the database, even under another
 * id.
 */
const MCP_TABLES = `
  CREATE TABLE mcp_server (id TEXT PRIMARY KEY, record TEXT NOT NULL);
  CREATE TABLE mcp_operation (
    id TEXT PRIMARY KEY, idempotency_key TEXT NOT NULL UNIQUE, fingerprint TEXT NOT NULL, record TEXT NOT NULL
  );`;

const CHANNEL_TABLES = "CREATE TABLE channel (id TEXT PRIMARY KEY, config TEXT NOT NULL, sealed_secret TEXT NOT NULL);";

/** The store's second step. A store that has taken it never takes it again: a change needs a step of its own. */
export const FEATURE_TABLES = [
  MEMORY_TABLES,
  AGENT_COLUMNS,
  TASK_TABLES,
  SKILL_TABLES,
  PLUGIN_TABLES,
  BOARD_TABLES,
  MCP_TABLES,
  CHANNEL_TABLES,
].join("\n");
