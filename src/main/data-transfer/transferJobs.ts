import { exportLegacyDatabaseSnapshot } from "../migration/legacyTables.ts";
import { migrateConversationStores } from "../migration/migrateConversationStores.ts";
import { assertSoundMainDatabase } from "../storage/mainDatabase.ts";
import { archiveSnapshot } from "./export/archiveSnapshot.ts";
import { estimateExport } from "./export/estimateExport.ts";
import { takeSnapshot } from "./export/takeSnapshot.ts";
import { prepareImport, previewBackup } from "./import/prepareImport.ts";

/** All that reads the user's files, however large. Each job blocks its thread. */
export const transferJobs = {
  estimateExport,
  takeSnapshot,
  archiveSnapshot,
  previewBackup,
  prepareImport,
  exportLegacyDatabaseSnapshot,
  migrateConversationStores,
  assertSoundMainDatabase: async (path: string) => assertSoundMainDatabase(path),
};
