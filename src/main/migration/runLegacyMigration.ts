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
  moveConversations(): Promise<void>;
  persist(state: LegacyMigrationState): void;
  now(): number;
}

/** Takes over what the user has confirmed. After a failure, what has come so far stays. */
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
    const rows = await readLegacyRows();
    enter("importing");
    const counts = importLegacySnapshot(database, rows);
    await moveConversations();
    enter("verifying");
    enter("complete");
    return { state, counts };
  } catch (error) {
    persist(markLegacyMigrationFailed(state, now()));
    throw error;
  }
}
