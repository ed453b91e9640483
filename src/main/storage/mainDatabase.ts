import {
  assertDatabaseIntegrity,
  closeDatabase,
  createDatabase,
  type Database,
  DatabaseIntegrityError,
  hasTable,
  openForRaising,
} from "@korvane/db";

export const MAIN_SCHEMA_VERSION = 1;

export class UnsupportedMainDatabaseSchemaVersionError extends Error {
  override readonly name = "UnsupportedMainDatabaseSchemaVersionError";
  readonly code = "UNSUPPORTED_SCHEMA_VERSION";

  constructor() {
    super("Main database is newer than the current supported schema");
  }
}

const TABLES = {
  quorell_main_schema_metadata: `
    id INTEGER PRIMARY KEY CHECK (id = 1),
    schema_version INTEGER NOT NULL`,
  app_context_state: `
    id INTEGER PRIMARY KEY CHECK (id = 1),
    account_id TEXT NOT NULL,
    company_id TEXT NOT NULL,
    updated_at INTEGER NOT NULL`,
  workspace_session: `
    account_id TEXT NOT NULL,
    company_id TEXT NOT NULL,
    snapshot_json TEXT NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (account_id, company_id)`,
  chat_project_history: `
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id TEXT NOT NULL,
    company_id TEXT NOT NULL,
    path TEXT NOT NULL,
    name TEXT NOT NULL,
    last_used INTEGER NOT NULL DEFAULT 0,
    UNIQUE (account_id, company_id, path)`,
  chat_composer_draft: `
    account_id TEXT NOT NULL,
    company_id TEXT NOT NULL,
    draft_key TEXT NOT NULL,
    draft_json TEXT NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (account_id, company_id, draft_key)`,
  chat_composer_draft_unreadable_backup: `
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL,
    company_id TEXT NOT NULL,
    draft_key TEXT NOT NULL,
    draft_json TEXT NOT NULL,
    backed_up_at INTEGER NOT NULL`,
  favorites: `
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id TEXT NOT NULL,
    company_id TEXT NOT NULL,
    item_type TEXT NOT NULL,
    item_id TEXT NOT NULL,
    data TEXT NOT NULL DEFAULT '{}',
    created_at INTEGER NOT NULL,
    UNIQUE (account_id, company_id, item_type, item_id)`,
  desktop_preference: `
    preference_key TEXT PRIMARY KEY,
    value TEXT NOT NULL,
    updated_at INTEGER NOT NULL`,
};

/** The condition that keeps a statement to one account and company; bind an `AppContext` to it. */
export const IN_SCOPE = "account_id = @accountId AND company_id = @companyId";

/** Opens korvane.db with all its tables; every store works on a handle from here. */
export function openMainDatabase(path: string): Database {
  const database = openForRaising(path, MAIN_SCHEMA_VERSION, (opened) => Number(readSchemaVersion(opened) ?? 0));
  try {
    // A draft that was acknowledged as saved must survive a power cut too.
    database.pragma("synchronous = FULL");
    ensureMainSchema(database);
    return database;
  } catch (error) {
    closeDatabase(database);
    throw error;
  }
}

export function ensureMainSchemaAtPath(path: string): void {
  closeDatabase(openMainDatabase(path));
}

/** An empty file is a sound database to SQLite. To us it is one whose content never reached the disk. */
export function assertSoundMainDatabase(path: string): void {
  assertDatabaseIntegrity(path);
  // Opened for reading only, it would get side files that stay behind.
  const database = createDatabase(path);
  try {
    const { tables } = database.prepare("SELECT count(*) AS tables FROM sqlite_schema").get() as { tables: number };
    if (tables === 0) throw new DatabaseIntegrityError("the database is empty");
  } finally {
    closeDatabase(database);
  }
}

/** One transaction: a file that is refused stays as it was, and a start flushes the disk at most once. */
export function ensureMainSchema(database: Database): void {
  database.transaction(() => {
    for (const [name, columns] of Object.entries(TABLES)) {
      database.exec(`CREATE TABLE IF NOT EXISTS ${name} (${columns})`);
    }
    const version = readSchemaVersion(database);
    if (version !== undefined && (typeof version !== "number" || version > MAIN_SCHEMA_VERSION)) {
      throw new UnsupportedMainDatabaseSchemaVersionError();
    }
    renameTenantColumn(database);
    if (version === MAIN_SCHEMA_VERSION) return;
    database.prepare("INSERT OR REPLACE INTO quorell_main_schema_metadata VALUES (1, ?)").run(MAIN_SCHEMA_VERSION);
  })();
}

function readSchemaVersion(database: Database): unknown {
  if (!hasTable(database, "quorell_main_schema_metadata")) return undefined;
  return database.prepare("SELECT schema_version FROM quorell_main_schema_metadata").pluck().get();
}

/** Early versions called a company a tenant. */
function renameTenantColumn(database: Database): void {
  const columns = database.prepare("SELECT name FROM pragma_table_info('workspace_session')").pluck().all();
  if (columns.includes("tenant_id") && !columns.includes("company_id")) {
    database.exec("ALTER TABLE workspace_session RENAME COLUMN tenant_id TO company_id");
  }
}
