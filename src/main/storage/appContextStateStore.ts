/*
 * Keeps one account and company pair in a single database row.
 */
import type { Database } from "@korvane/db";
import { AppContext, checked, ifValid } from "@korvane/protocol";

export type AppContextStateStore = ReturnType<typeof createAppContextStateStore>;

/** The committed account and company. */
export function createAppContextStateStore(database: Database, now: () => number = Date.now) {
  return {
    read(): AppContext | null {
      const row = database
        .prepare("SELECT account_id AS accountId, company_id AS companyId FROM app_context_state")
        .get();
      // No row and a row that fails the check both read as null.
      return ifValid(AppContext, row) ?? null;
    },
    write(context: AppContext): void {
      // The fixed id 1 lets each write replace the row before it. An invalid context throws before
      // the statement runs.
      database
        .prepare(
          `INSERT OR REPLACE INTO app_context_state (id, account_id, company_id, updated_at)
           VALUES (1, @accountId, @companyId, @now)`,
        )
        .run({ ...checked(AppContext, context), now: now() });
    },
    clear(): void {
      database.exec("DELETE FROM app_context_state");
    },
  };
}
