import { closeDatabase, createDatabase } from "@korvane/db";

/** Whether the text is one well-formed query that only reads. Its tables aren't known here, so names aren't checked. */
export function validateSql(sql: string): { valid: boolean; message?: string } {
  const database = createDatabase(":memory:");
  try {
    // A view takes nothing but a query, and looks no name up. The statement is parsed and never run.
    database.prepare(`CREATE TEMP VIEW checked AS ${sql}`);
    return { valid: true };
  } catch (error) {
    return { valid: false, message: `One SELECT query is expected: ${error instanceof Error ? error.message : error}` };
  } finally {
    closeDatabase(database);
  }
}
