import Sqlite from "better-sqlite3";

/** Pages recognise this failure by the words "SQLite integrity" in its message. */
export class DatabaseIntegrityError extends Error {
  override readonly name = "DatabaseIntegrityError";
  readonly code = "DATABASE_INTEGRITY_FAILED";

  constructor(finding: string, options?: ErrorOptions) {
    super(`SQLite integrity check failed: ${finding}`, options);
  }
}

/** Whether the file itself is at fault, rather than the disk, its rights or another program. */
export function isDamage(error: unknown): error is Error {
  if (error instanceof DatabaseIntegrityError) return true;
  return error instanceof Sqlite.SqliteError && /^SQLITE_(CORRUPT|NOTADB)/.test(error.code);
}

/** Returns only for a sound database. A missing file fails, and is not created. */
export function assertDatabaseIntegrity(path: string): void {
  // Not read-only: such a connection would leave the write-ahead log's files beside the one it checked.
  const database = new Sqlite(path, { fileMustExist: true });
  try {
    // The check evaluates the file's own constraints and index expressions.
    database.pragma("trusted_schema = OFF");
    const finding = database.pragma("integrity_check(1)", { simple: true });
    if (finding !== "ok") throw new DatabaseIntegrityError(String(finding));
  } catch (cause) {
    // Damage to the header or the schema stops the check before it can name a finding.
    throw isDamage(cause) ? new DatabaseIntegrityError(cause.message, { cause }) : cause;
  } finally {
    database.close();
  }
}
