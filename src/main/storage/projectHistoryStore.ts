/*
 * Keeps the most recently used project folders of an account and company in the main database.
 * Using a folder again updates its one row, and record trims the scope to the limit in the same
 * transaction as the write.
 */
import type { Database } from "@korvane/db";
import type { AppContext } from "@korvane/protocol";
import type { ProjectFolderEntry } from "#shared/localData/storedEntries.ts";
import { IN_SCOPE } from "./mainDatabase.ts";

export const PROJECT_HISTORY_LIMIT = 10;

/**
 * Shared by list and by the trimming in record, so the rows shown are the rows kept. On equal
 * times the higher id counts as newer.
 */
const NEWEST = `FROM chat_project_history WHERE ${IN_SCOPE} ORDER BY last_used DESC, id DESC LIMIT ${PROJECT_HISTORY_LIMIT}`;

/** Recently used project folders. */
export function createProjectHistoryStore(database: Database, now: () => number = Date.now) {
  return {
    list(accountId: string, companyId: string): ProjectFolderEntry[] {
      return database
        .prepare<AppContext, ProjectFolderEntry>(`SELECT path, name, last_used AS lastUsed ${NEWEST}`)
        .all({ accountId, companyId });
    },
    record: database.transaction((accountId: string, companyId: string, path: string, name: string): void => {
      database
        .prepare(
          `INSERT INTO chat_project_history (account_id, company_id, path, name, last_used) VALUES (?, ?, ?, ?, ?)
           ON CONFLICT (account_id, company_id, path) DO UPDATE SET name = excluded.name, last_used = excluded.last_used`,
        )
        .run(accountId, companyId, path, name, now());
      // Runs after the insert, so the new row takes part in the ranking: an eleventh folder pushes
      // out the one with the oldest use.
      database
        .prepare(`DELETE FROM chat_project_history WHERE ${IN_SCOPE} AND id NOT IN (SELECT id ${NEWEST})`)
        .run({ accountId, companyId });
    }),
  };
}
