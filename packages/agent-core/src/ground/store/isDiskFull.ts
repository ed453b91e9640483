/** Whether a write to the database or to a file failed for want of space. */
export const isDiskFull = (error: unknown): boolean => ["SQLITE_FULL", "ENOSPC"].includes(Object(error).code);
