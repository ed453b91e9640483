import { constants, copyFileSync, rmSync, statSync } from "node:fs";
import { assertDatabaseIntegrity, closeDatabase, foldLog, openDatabaseReadOnly } from "@korvane/db";
import { flushFile } from "@korvane/files";
import { isEqual } from "es-toolkit";

/** The database, and what SQLite needs beside one that was left in the middle of something. */
const SUFFIXES = ["", "-wal", "-journal"];
const ATTEMPTS = 3;

/**
 * Copies a database of the earlier product into one sound file. Its folder stays as it is, to the byte: SQLite would
 * leave files beside a database that it only reads. So that is left to SQLite only while the earlier product writes.
 */
export async function copyLegacyDatabase(sourcePath: string, copyPath: string, name: string): Promise<void> {
  if (!copyUnchanged(sourcePath, copyPath)) {
    const source = openDatabaseReadOnly(sourcePath);
    try {
      await source.backup(copyPath);
    } finally {
      closeDatabase(source);
    }
  }
  requireSound(copyPath, name);
  flushFile(copyPath);
}

/** Leaves one file. The name tells which of the many databases of a migration is damaged. */
export function requireSound(path: string, name: string): void {
  try {
    foldLog(path);
    assertDatabaseIntegrity(path);
  } catch (cause) {
    const code = "LEGACY_DATABASE_UNREADABLE";
    throw Object.assign(new Error(`${name} integrity check failed`, { cause }), { code });
  }
}

/** False, without a copy, when the files keep changing meanwhile. */
function copyUnchanged(sourcePath: string, copyPath: string): boolean {
  const look = () =>
    SUFFIXES.map((suffix) => {
      const file = statSync(sourcePath + suffix, { throwIfNoEntry: false, bigint: true });
      return file && { size: file.size, changedAt: file.mtimeNs };
    });
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const before = look();
    SUFFIXES.filter((_, index) => before[index]).forEach((suffix) => {
      copyFileSync(sourcePath + suffix, copyPath + suffix, constants.COPYFILE_FICLONE);
    });
    if (isEqual(look(), before)) return true;
    for (const suffix of SUFFIXES) rmSync(copyPath + suffix, { force: true });
  }
  return false;
}
