/*
 * Takes a confirmed migration through its statuses, storing each one before the work under it
 * begins. Rows are imported first and conversations moved after them, and a failure of the rows is
 * held back until the conversations have had their turn.
 */
import type { Database } from "@korvane/db";
import {
  type LegacyMigrationState,
  type LegacyMigrationStatus,
  markLegacyMigrationFailed,
  transitionLegacyMigrationState,
} from "./legacyMigrationState.ts";
import { importLegacySnapshot, type LegacyRowCounts, type LegacyRows } from "./legacyTables.ts";

export interface LegacyMigrationSteps {
  database: Database;
  readLegacyRows(): Promise<LegacyRows>;
  /** Fails when some could come another time. */
  moveConversations(): Promise<void>;
  persist(state: LegacyMigrationState): void;
  now(): number;
}

/** Takes over what the user has confirmed. What can be read comes, also when something else can't. */
export async function runLegacyMigration(
  confirmed: LegacyMigrationState,
  { database, readLegacyRows, moveConversations, persist, now }: LegacyMigrationSteps,
): Promise<{ state: LegacyMigrationState; counts: LegacyRowCounts }> {
  let state = confirmed;
  const enter = (status: LegacyMigrationStatus) => {
    state = transitionLegacyMigrationState(state, status, now());
    persist(state);
  };
  try {
    enter("exporting");
    // A failed read doesn't throw here; its reason is thrown inside `importing`.
    const [rows] = await Promise.allSettled([readLegacyRows()]);
    enter("importing");
    const importing = (async () => {
      if (rows.status === "rejected") throw rows.reason;
      return importLegacySnapshot(database, rows.value);
    })();
    // Waits for the end without throwing. `await importing` below throws the failure, unless
    // moving the conversations has failed before it.
    await Promise.allSettled([importing]);
    await moveConversations();
    const counts = await importing;
    enter("verifying");
    enter("complete");
    return { state, counts };
  } catch (error) {
    // Starts from the status entered last.
    persist(markLegacyMigrationFailed(state, now()));
    throw error;
  }
}
