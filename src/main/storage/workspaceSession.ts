import type { Database } from "@korvane/db";
import type { AppContext } from "@korvane/protocol";
import { IN_SCOPE } from "./mainDatabase.ts";

/** The workbench's tab snapshot, which the workbench checks itself. Null when there is none or it isn't JSON. */
export function loadWorkspaceSession(database: Database, scope: AppContext): unknown {
  const text = database
    .prepare<AppContext, string>(`SELECT snapshot_json FROM workspace_session WHERE ${IN_SCOPE}`)
    .pluck()
    .get(scope);
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    return null;
  }
}

export function saveWorkspaceSession(database: Database, scope: AppContext, snapshot: unknown): void {
  database
    .prepare(
      `INSERT OR REPLACE INTO workspace_session (account_id, company_id, snapshot_json, updated_at)
       VALUES (@accountId, @companyId, @text, @now)`,
    )
    .run({ ...scope, text: JSON.stringify(snapshot), now: Date.now() });
}
