/*
 * Keeps the committed context in one database row and falls back to the legacy file only while
 * that row is empty. A successful read, write or clear also removes the file.
 */
import { rm } from "node:fs/promises";
import { readJsonFile } from "@korvane/files";
import { AppContext, check } from "@korvane/protocol";
import type { AppContextStateStore } from "../../storage/appContextStateStore.ts";

/** The committed context in the database. Older versions kept it in a file, which is taken over once. */
export function createContextStore(row: AppContextStateStore, legacyFile: string) {
  const removeLegacyFile = () => rm(legacyFile, { force: true });

  function takeOverLegacyFile(): AppContext | null {
    const legacy = check(AppContext, readJsonFile(legacyFile));
    if (!legacy.ok) return null;
    // Stored before `read` removes the file, so a failed write leaves it for the next attempt.
    row.write(legacy.value);
    return legacy.value;
  }

  return {
    async read(): Promise<AppContext | null> {
      const context = row.read() ?? takeOverLegacyFile();
      if (context) await removeLegacyFile();
      return context;
    },
    async write(context: AppContext): Promise<void> {
      row.write(context);
      await removeLegacyFile();
    },
    async clear(): Promise<void> {
      row.clear();
      // Left in place, the file would be taken over by the next read and bring the cleared context
      // back.
      await removeLegacyFile();
    },
  };
}
