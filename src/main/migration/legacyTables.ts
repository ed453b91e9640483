import { join } from "node:path";
import { closeDatabase, type Database, hasTable, openDatabaseReadOnly } from "@korvane/db";
import { ifValid, isPlainObject, z } from "@korvane/protocol";
import { copyLegacyDatabase } from "./copyLegacyDatabase.ts";
import { withStagingFolder } from "./stagingFolders.ts";

const text = z.string().refine((value) => value.trim() !== "");
const count = z.int().min(0);
const jsonObject = text.refine(isJsonObject);
const owner = { account_id: text, company_id: text };

/** The tables that move into ours, and what a row must hold to be worth it. */
const ROWS = {
  workspace_session: z.object({ ...owner, snapshot_json: jsonObject, updated_at: count }),
  chat_project_history: z.object({ ...owner, path: text, name: text, last_used: count }),
  favorites: z.object({ ...owner, item_type: text, item_id: text, data: jsonObject, created_at: count }),
};

type LegacyTable = keyof typeof ROWS;
export type LegacyRows = { [Table in LegacyTable]: z.infer<(typeof ROWS)[Table]>[] };
export type LegacyRowCounts = Record<LegacyTable, number>;

/** What is newer stays; of a favorite, ours. */
const INSERTS: Record<LegacyTable, string> = {
  workspace_session: `
    INSERT INTO workspace_session (account_id, company_id, snapshot_json, updated_at)
    VALUES (@account_id, @company_id, @snapshot_json, @updated_at)
    ON CONFLICT (account_id, company_id) DO UPDATE
    SET snapshot_json = excluded.snapshot_json, updated_at = excluded.updated_at
    WHERE excluded.updated_at > workspace_session.updated_at`,
  chat_project_history: `
    INSERT INTO chat_project_history (account_id, company_id, path, name, last_used)
    VALUES (@account_id, @company_id, @path, @name, @last_used)
    ON CONFLICT (account_id, company_id, path) DO UPDATE SET name = excluded.name, last_used = excluded.last_used
    WHERE excluded.last_used > chat_project_history.last_used`,
  favorites: `
    INSERT INTO favorites (account_id, company_id, item_type, item_id, data, created_at)
    VALUES (@account_id, @company_id, @item_type, @item_id, @data, @created_at)
    ON CONFLICT (account_id, company_id, item_type, item_id) DO NOTHING`,
};

/** Reads the earlier product's main database. Rows that make no sense are left out. */
export async function exportLegacyDatabaseSnapshot(order: {
  sourceDatabasePath: string;
  stagingDir: string;
}): Promise<LegacyRows> {
  return withStagingFolder(order.stagingDir, "tables", async (folder) => {
    const copyPath = join(folder, "quorell.db");
    await copyLegacyDatabase(order.sourceDatabasePath, copyPath, "Legacy database");
    const database = openDatabaseReadOnly(copyPath);
    try {
      return {
        workspace_session: readRows(database, "workspace_session", ROWS.workspace_session),
        chat_project_history: readRows(database, "chat_project_history", ROWS.chat_project_history),
        favorites: readRows(database, "favorites", ROWS.favorites),
      };
    } finally {
      closeDatabase(database);
    }
  });
}

/** All of them or none. Returns how many rows of each table are new or have changed. */
export function importLegacySnapshot(database: Database, rows: LegacyRows): LegacyRowCounts {
  return database.transaction(() => {
    const insertAll = (table: LegacyTable) => {
      const insert = database.prepare(INSERTS[table]);
      return rows[table].reduce((changes, row) => changes + insert.run(row).changes, 0);
    };
    return {
      workspace_session: insertAll("workspace_session"),
      chat_project_history: insertAll("chat_project_history"),
      favorites: insertAll("favorites"),
    };
  })();
}

function readRows<Row>(database: Database, table: LegacyTable, record: z.ZodType<Row>): Row[] {
  if (!hasTable(database, table)) return [];
  const rows = database.prepare<[], { tenant_id?: unknown }>(`SELECT * FROM ${table}`).all();
  // Early versions called a company a tenant.
  return rows.flatMap((row) => ifValid(record, { company_id: row.tenant_id, ...row }) ?? []);
}

function isJsonObject(json: string): boolean {
  try {
    return isPlainObject(JSON.parse(json));
  } catch {
    return false;
  }
}
